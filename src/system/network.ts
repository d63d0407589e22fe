// Makes `fetch` work in a company's network: it trusts what the system trusts, and follows the proxy variables.
import { readFile } from 'node:fs/promises';
import { createSecureContext, rootCertificates } from 'node:tls';
import { Agent, EnvHttpProxyAgent, setGlobalDispatcher } from 'undici';

/** Where Debian, Fedora, openSUSE, and Alpine or macOS keep their certificate authorities. */
const SYSTEM_BUNDLES = [
  '/etc/ssl/certs/ca-certificates.crt',
  '/etc/pki/tls/certs/ca-bundle.crt',
  '/etc/ssl/ca-bundle.pem',
  '/etc/ssl/cert.pem',
];
const LOOPBACK = /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/;

async function certificatesIn(file: string | undefined): Promise<string[]> {
  const text = file ? await readFile(file, 'utf8').catch(() => '') : '';
  return text.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? [];
}

export async function followSystemNetwork(env: NodeJS.ProcessEnv): Promise<void> {
  const files = [...(env['SSL_CERT_FILE'] ? [env['SSL_CERT_FILE']] : SYSTEM_BUNDLES), env['NODE_EXTRA_CA_CERTS']];
  const all = [...rootCertificates, ...(await Promise.all(files.map(certificatesIn))).flat()];
  // Most are in several lists, and each one takes time to read.
  const ca = [...new Map(all.map(pem => [pem.replace(/\s/g, ''), pem])).values()];
  const tls = { secureContext: createSecureContext({ ca }) };
  const direct = new Agent({ connect: tls });

  const variable = (name: string) => env[name] ?? env[name.toUpperCase()] ?? '';
  // A proxy is often named without its scheme.
  const [httpProxy = '', httpsProxy = ''] = ['http_proxy', 'https_proxy']
    .map(variable)
    .map(proxy => (proxy && !proxy.includes('://') ? `http://${proxy}` : proxy));
  setGlobalDispatcher(direct);
  await fetch('data:,'); // Node.js loads its `fetch` at the first call, which would hold up the first real request
  if (!httpProxy && !httpsProxy) return;
  const proxied = new EnvHttpProxyAgent({
    httpProxy,
    httpsProxy,
    noProxy: variable('no_proxy'),
    connect: tls,
    requestTls: tls,
    proxyTls: tls,
  } as EnvHttpProxyAgent.Options);
  setGlobalDispatcher(
    proxied.compose(
      dispatch => (request, handler) =>
        LOOPBACK.test(new URL(String(request.origin)).hostname) ? direct.dispatch(request, handler) : dispatch(request, handler),
    ),
  );
}
