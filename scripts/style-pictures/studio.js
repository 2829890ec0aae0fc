// Runs in a page of a browser, whose graphics follow the light and paint the picture.

const VERTEX = '#version 300 es\nvoid main() { gl_Position = vec4(vec2(gl_VertexID & 1, gl_VertexID >> 1) * 4. - 1., 0, 1); }'
const ROWS = 32

class Studio {
  constructor(width, height) {
    this.canvas = Object.assign(document.createElement('canvas'), { width, height })
    this.gl = this.canvas.getContext('webgl2', { preserveDrawingBuffer: true })
    this.gl.getExtension('EXT_color_buffer_float')
    const { RGBA16F, RGBA32F } = this.gl
    this.maps = { lightMap: this.#map(RGBA16F), spareMap: this.#map(RGBA16F), shapeMap: this.#map(RGBA32F), flatMap: this.#map(RGBA16F) }
    this.maps.paintMap = this.#map(RGBA16F)
  }

  /** Runs the program for every pixel, a few rows at a time, since a browser gives up on graphics that take too long. */
  async run(fragment, values, targets) {
    const { gl } = this
    const { width, height } = this.canvas
    const program = this.#compile(fragment)
    gl.useProgram(program)
    this.#set(program, { ...values, size: [width, height] })
    gl.bindFramebuffer(gl.FRAMEBUFFER, targets.length > 0 ? gl.createFramebuffer() : null)
    targets.forEach((name, index) => {
      gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0 + index, gl.TEXTURE_2D, this.maps[name], 0)
    })
    if (targets.length > 0) gl.drawBuffers(targets.map((_, index) => gl.COLOR_ATTACHMENT0 + index))
    gl.viewport(0, 0, width, height)
    gl.enable(gl.SCISSOR_TEST)
    for (let row = 0; row < height; row += ROWS) {
      gl.scissor(0, row, width, ROWS)
      gl.drawArrays(gl.TRIANGLES, 0, 3)
      gl.finish()
      await new Promise((resolve) => setTimeout(resolve))
    }
    gl.deleteProgram(program)
  }

  async calm(fragment, values) {
    for (const stride of [1, 2, 4, 8]) {
      await this.run(fragment, { ...values, stride }, ['spareMap'])
      const { lightMap, spareMap } = this.maps
      Object.assign(this.maps, { lightMap: spareMap, spareMap: lightMap })
    }
  }

  /** Makes the smaller copies from which soft light and broad strokes are taken. */
  shrink() {
    this.gl.bindTexture(this.gl.TEXTURE_2D, this.maps.lightMap)
    this.gl.generateMipmap(this.gl.TEXTURE_2D)
  }

  #map(format) {
    const { gl } = this
    const { width, height } = this.canvas
    const map = gl.createTexture()
    gl.bindTexture(gl.TEXTURE_2D, map)
    const isFine = format === gl.RGBA32F
    gl.texStorage2D(gl.TEXTURE_2D, isFine ? 1 : 8, format, width, height)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, isFine ? gl.NEAREST : gl.LINEAR_MIPMAP_LINEAR)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, isFine ? gl.NEAREST : gl.LINEAR)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE)
    return map
  }

  #compile(fragment) {
    const { gl } = this
    const program = gl.createProgram()
    for (const [kind, source] of [
      [gl.VERTEX_SHADER, VERTEX],
      [gl.FRAGMENT_SHADER, fragment],
    ]) {
      const shader = gl.createShader(kind)
      gl.shaderSource(shader, source)
      gl.compileShader(shader)
      if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error(gl.getShaderInfoLog(shader))
      gl.attachShader(program, shader)
    }
    gl.linkProgram(program)
    if (!gl.getProgramParameter(program, gl.LINK_STATUS)) throw new Error(gl.getProgramInfoLog(program))
    return program
  }

  #set(program, values) {
    const { gl } = this
    const setters = {
      [gl.FLOAT]: 'uniform1fv',
      [gl.INT]: 'uniform1iv',
      [gl.FLOAT_VEC2]: 'uniform2fv',
      [gl.FLOAT_VEC3]: 'uniform3fv',
      [gl.FLOAT_VEC4]: 'uniform4fv',
    }
    let unit = 0
    for (let index = 0; index < gl.getProgramParameter(program, gl.ACTIVE_UNIFORMS); index++) {
      const { name, type } = gl.getActiveUniform(program, index)
      const key = name.replace('[0]', '')
      const place = gl.getUniformLocation(program, name)
      if (type === gl.SAMPLER_2D) {
        gl.activeTexture(gl.TEXTURE0 + unit)
        gl.bindTexture(gl.TEXTURE_2D, this.maps[key])
        gl.uniform1i(place, unit++)
      } else if (values[key] === undefined) throw new Error(`${key} has no value.`)
      else gl[setters[type]](place, [values[key]].flat(2))
    }
  }
}

globalThis.Studio = Studio
