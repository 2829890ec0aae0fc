import { expect, test } from 'vitest'
import { parseGnomeSettings, parseKdeSettings, proxyOfEnvironment } from './linux-proxy'
import { parseScutilProxy } from './mac-proxy'
import { parseInternetSettings } from './windows-proxy'

const MAC = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  ExcludeSimpleHostnames : 1
  HTTPEnable : 1
  HTTPPort : 8080
  HTTPProxy : proxy.lan
  HTTPSEnable : 0
  HTTPSProxy : old.lan
  ProxyAutoConfigEnable : 0
  ProxyAutoConfigURLString : http://old.lan/proxy.pac
  SOCKSEnable : 1
  SOCKSPort : 1080
  SOCKSProxy : socks.lan
}`

const WINDOWS = `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    User Agent    REG_SZ    Mozilla/4.0
    ProxyEnable    REG_DWORD    0x1
    ProxyServer    REG_SZ    http=proxy.lan:8080;https=secure.lan:8443;socks=socks.lan:1080
    ProxyOverride    REG_SZ    192.168.*;<local>
`.replaceAll('\n', '\r\n')

const GNOME = `org.gnome.system.proxy autoconfig-url ''
org.gnome.system.proxy ignore-hosts ['localhost', 'intern.test']
org.gnome.system.proxy mode 'manual'
org.gnome.system.proxy.http host 'proxy.lan'
org.gnome.system.proxy.http port 8080
org.gnome.system.proxy.https host ''
org.gnome.system.proxy.https port 0
org.gnome.system.proxy.socks host 'socks.lan'
org.gnome.system.proxy.socks port 1080
`

const KDE = `[Other]
ProxyType=0

[Proxy Settings][$i]
NoProxyFor=intern.test
Proxy Config Script=http://old.lan/proxy.pac
ProxyType=1
httpProxy=http://proxy.lan 8080
httpsProxy=
socksProxy=socks://socks.lan 1080
`

test('servers of each kind and their exceptions are read from every system', () => {
  expect(parseScutilProxy(MAC)).toEqual({
    http: 'http://proxy.lan:8080',
    https: undefined,
    other: 'socks5://socks.lan:1080',
    bypassRules: '*.local;169.254/16;<local>',
  })
  expect(parseInternetSettings(WINDOWS)).toEqual({
    http: 'proxy.lan:8080',
    https: 'secure.lan:8443',
    other: 'socks4://socks.lan:1080',
    bypassRules: '192.168.*;<local>',
  })
  expect(parseGnomeSettings(GNOME)).toEqual({
    http: 'http://proxy.lan:8080',
    https: undefined,
    other: 'socks5://socks.lan:1080',
    bypassRules: 'localhost;.localhost;intern.test;.intern.test',
  })
  expect(parseKdeSettings(KDE, {})).toEqual({
    http: 'http://proxy.lan:8080',
    https: undefined,
    other: 'socks://socks.lan:1080',
    bypassRules: 'intern.test;.intern.test',
  })
  expect(proxyOfEnvironment({ http_proxy: 'proxy.lan:8080', HTTPS_PROXY: 'http://secure.lan:8443', NO_PROXY: 'intern.test' })).toEqual({
    http: 'proxy.lan:8080',
    https: 'http://secure.lan:8443',
    other: undefined,
    bypassRules: 'intern.test;.intern.test',
  })
})

test('a proxy script wins over servers, and settings that are switched off count for nothing', () => {
  const scriptUrl = 'http://old.lan/proxy.pac'
  expect(parseScutilProxy(MAC.replace('ProxyAutoConfigEnable : 0', 'ProxyAutoConfigEnable : 1'))).toEqual({ scriptUrl })
  expect(parseInternetSettings(`${WINDOWS}    AutoConfigURL    REG_SZ    ${scriptUrl}\r\n`)).toEqual({ scriptUrl })
  expect(parseGnomeSettings(GNOME.replace("'manual'", "'auto'").replace("url ''", `url '${scriptUrl}'`))).toEqual({ scriptUrl })
  expect(parseKdeSettings(KDE.replace('ProxyType=1', 'ProxyType=2'), {})).toEqual({ scriptUrl })

  expect(parseInternetSettings(WINDOWS.replace('0x1', '0x0'))).toEqual({})
  expect(parseGnomeSettings(GNOME.replace("'manual'", "'none'"))).toEqual({})
  expect(parseKdeSettings(KDE.replace('ProxyType=1', 'ProxyType=0'), {})).toEqual({})
})
