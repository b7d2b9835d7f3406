// The browser knows no schemes of an application's own, so `corvaneapp://app/` is `http://app.corvaneapp.localhost/`
// to it: always the same address, whatever port the server got, so that the page's storage lasts. Every browser treats
// names below "localhost" as this machine and as safe.

const WEB_ADDRESS = /^http:\/\/app\.([a-z][a-z0-9+.-]*)\.localhost(?::\d+)?(?=[/?#]|$)/;
const SCHEME_ADDRESS = /^([a-z][a-z0-9+.-]*):\/\/app(?=[/?#]|$)/;

/** Any other address stays as it is. */
export const toSchemeAddress = (address: string): string => address.replace(WEB_ADDRESS, "$1://app");

/** None for an address that is not in a page scheme. */
export function toWebAddress(address: string, schemes: Iterable<string>, port?: number): string | undefined {
  const scheme = SCHEME_ADDRESS.exec(address)?.[1];
  if (!scheme || !new Set(schemes).has(scheme)) return undefined;
  return new URL(address.replace(SCHEME_ADDRESS, `http://${webHost(scheme, port)}`)).href;
}

export const webHost = (scheme: string, port?: number): string => `app.${scheme}.localhost${port ? `:${port}` : ""}`;

/** The page scheme that a request's host stands for. */
export function schemeOfHost(host: string | undefined, schemes: Iterable<string>, port: number): string | undefined {
  for (const scheme of schemes) {
    if (host === webHost(scheme) || host === webHost(scheme, port)) return scheme;
  }
  return undefined;
}
