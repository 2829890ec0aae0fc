import { expect, test } from 'vitest'
import { getProjectPreviewImages } from './project-cover'

const node = (type: string, data: object, more: object = {}) => ({ type, data, ...more })
const image = (hash: string, completedAt?: string) => node('image-generation', { imageBlobHash: hash, completedAt })
const shown = (...windows: unknown[]) => getProjectPreviewImages({ windows }).map(({ src }) => src.split('/').pop())

test('a project shows the four newest of its pictures, each once', () => {
  const pictures = [image('untimed'), image('a', '2024-01'), image('b', '2024-05'), image('c', '2024-03'), image('b', '2024-04')]
  expect(shown(...pictures, image('d', '2024-02'))).toEqual(['b', 'c', 'd', 'a'])
  expect(shown(image('a'), null, 7, node('script', { imageBlobHash: 'x' }), node('image-generation', {}))).toEqual(['a'])
  expect(getProjectPreviewImages('no canvas')).toEqual([])
})

test('a video brings its poster only when that was taken from it', () => {
  const video = { videoBlobHash: 'film', videoPosterBlobHash: 'still', videoPosterSourceBlobHash: 'film' }
  const read = (data: object) => getProjectPreviewImages({ windows: [node('video-generation', data, { title: 'Shot 1' })] })
  expect(read(video)).toMatchObject([{ kind: 'video', src: 'tovan://blob/film', poster: 'tovan://blob/still', alt: 'Shot 1' }])
  expect(read({ ...video, videoPosterSourceBlobHash: 'earlier' })).toMatchObject([{ kind: 'video', poster: undefined }])
})

test('a world asset counts from the time when its picture was made', () => {
  const asset = node('world-asset', { previewBlobHash: 'lin', imageGeneration: { completedAt: '2024-06' } }, { updatedAt: '2020' })
  expect(shown(image('a', '2024-05'), asset)).toEqual(['lin', 'a'])
})
