type Variables = Record<string, string | undefined>;

/** What is used here of Node.js's `process`, which this folder does not know. */
interface Process {
  env: Variables;
  getBuiltinModule(id: 'node:http'): { setGlobalProxyFromEnv(variables: Variables): unknown };
}

const LOOPBACK = ['localhost', '127.0.0.1', '::1', '[::1]'];

/**
 * From now on `fetch` and the standard HTTP agents of this process go through the proxy that its environment names.
 * False when it names none.
 */
export function honourProxyVariables(process: Process): boolean {
  const { env } = process;
  const http_proxy = readProxy(env, 'http');
  const https_proxy = readProxy(env, 'https') ?? http_proxy;
  if (!https_proxy) return false;

  // Our processes call each other with secrets, and agents, which inherit the list, call us.
  const exceptions = (env.no_proxy || env.NO_PROXY || '').split(/[,\s]+/).filter(Boolean);
  const no_proxy = exceptions.includes('*') ? '*' : [...new Set([...exceptions, ...LOOPBACK])].join(',');
  Object.assign(env, { no_proxy, NO_PROXY: no_proxy });
  process.getBuiltinModule('node:http').setGlobalProxyFromEnv({ http_proxy, https_proxy, no_proxy });
  return true;
}

/** For a browser, which reads the variables itself, but not the logins in them. */
export function listProxies(env: Variables): URL[] {
  return ['http', 'https'].flatMap((scheme) => URL.parse(readProxy(env, scheme) ?? '') ?? []);
}

function readProxy(env: Variables, scheme: string): string | undefined {
  const names = [scheme, 'all'].flatMap((kind) => [`${kind}_proxy`, `${kind.toUpperCase()}_PROXY`]);
  const name = names.find((each) => env[each]?.trim());
  const value = name && env[name]?.trim();
  if (!value) return undefined;
  const full = value.includes('://') ? value : `http://${value}`;
  const address = URL.parse(full.replace(/(?<=:\/\/).*(?=@)/, escapeLogin));
  if (address && /^https?:$/.test(address.protocol)) {
    // Node.js takes no address with a path, and throws.
    return Object.assign(address, { pathname: '', search: '', hash: '' }).href;
  }
  // Without the value, which may hold a password.
  console.warn(`[proxy] ${name} names no HTTP or HTTPS proxy and is not used`);
  return undefined;
}

/** Passwords are often written as they are: a "%" in them escapes nothing, and a "#" does not end the address. */
function escapeLogin(login: string): string {
  let escaped = login;
  try {
    decodeURIComponent(login);
  } catch {
    escaped = login.replaceAll('%', '%25');
  }
  return escaped.replace(/[\\/?#@]/g, encodeURIComponent);
}
