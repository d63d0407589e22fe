// Makes `fetch` work in a company's network, with the system's certificates and the proxy variables.
import { readFile } from 'node:fs/promises';
import { BlockList, isIP } from 'node:net';
import { createSecureContext, rootCertificates } from 'node:tls';
import { Agent, install, ProxyAgent, setGlobalDispatcher } from 'undici';

/** Where Debian, Fedora, openSUSE, and Alpine or macOS keep their certificate authorities. */
const SYSTEM_BUNDLES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
];
/** Never reached through a proxy. */
const LOOPBACK = 'localhost,127.0.0.0/8,::1';

async function certificatesIn(file: string | undefined): Promise<string[]> {
  const text = file ? await readFile(file, 'utf8').catch(() => '') : '';
  return text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? [];
}

/** Reads a list as curl does: a name includes all names below it, and an address may be that of a network. */
function hostsIn(list: string): (host: string) => boolean {
  const names: string[] = [];
  const networks = new BlockList();
  for (const entry of list.toLowerCase().split(/[\s,]+/)) {
    const [address = '', bits] = entry.split('/');
    const longest = { 0: 0, 4: 32, 6: 128 }[isIP(address)]!;
    const length = Number(bits ?? longest);
    if (!longest) names.push(entry.replace(/^\*?\./, ''));
    else if (length <= longest) networks.addSubnet(address, length, longest === 32 ? 'ipv4' : 'ipv6');
  }
  if (names.includes('*')) return () => true;
  return host =>
    isIP(host) ? networks.check(host, isIP(host) === 4 ? 'ipv4' : 'ipv6') : names.some(name => `.${host}`.endsWith(`.${name}`));
}

export async function followSystemNetwork(env: NodeJS.ProcessEnv): Promise<void> {
  const files = [...(env['SSL_CERT_FILE'] ? [env['SSL_CERT_FILE']] : SYSTEM_BUNDLES), env['NODE_EXTRA_CA_CERTS']];
  const all = [...rootCertificates, ...(await Promise.all(files.map(certificatesIn))).flat()];
  // Most certificates are in several lists, and each takes time to read.
  const ca = [...new Map(all.map(pem => [pem.replace(/\s/g, ''), pem])).values()];
  const tls = { secureContext: createSecureContext({ ca }) };
  const direct = new Agent({ connect: tls });

  const variable = (name: string) => env[name] || env[name.toUpperCase()] || '';
  // A proxy is often given without its scheme.
  const [httpProxy = '', httpsProxy = ''] = [variable('http_proxy'), variable('https_proxy') || variable('all_proxy')].map(
    proxy => (proxy && !proxy.includes('://') ? `http://${proxy}` : proxy),
  );
  install(); // replaces the `fetch` of Node.js, which may ignore agents of another version
  setGlobalDispatcher(direct);
  if (!httpProxy && !httpsProxy) return;
  // With `proxyTls`, undici would also speak TLS to a SOCKS proxy, which understands none.
  const through = (uri: string) =>
    uri && new ProxyAgent({ uri, requestTls: tls, ...(uri.startsWith('https:') && { proxyTls: tls }) });
  const proxies: Record<string, ProxyAgent | ''> = { 'http:': through(httpProxy), 'https:': through(httpsProxy) };
  const isNear = hostsIn(`${LOOPBACK},${variable('no_proxy')}`);
  setGlobalDispatcher(
    direct.compose(dispatch => (request, handler) => {
      const { protocol, hostname } = new URL(String(request.origin));
      const proxy = !isNear(hostname.replace(/^\[|\]$/g, '')) && proxies[protocol];
      return proxy ? proxy.dispatch(request, handler) : dispatch(request, handler);
    }),
  );
}
