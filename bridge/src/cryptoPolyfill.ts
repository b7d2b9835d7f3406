type WebCrypto = typeof globalThis.crypto;
type Scope = { crypto?: Partial<WebCrypto> };

/** A page runtime may give the bridge a scope of its own, without all of Web Crypto. What the scope has stays. */
export function ensureCryptoPolyfillForTarget(target: object, platformCrypto: WebCrypto): void {
  const scope = target as Scope;
  if (!scope.crypto) add(scope, "crypto", platformCrypto);
  if (!scope.crypto?.subtle) add(scope.crypto!, "subtle", platformCrypto.subtle);
  if (typeof scope.crypto?.getRandomValues !== "function") {
    add(scope.crypto!, "getRandomValues", platformCrypto.getRandomValues.bind(platformCrypto));
  }
}

const add = (owner: object, name: string, value: unknown): void =>
  void Object.defineProperty(owner, name, { value, configurable: true, writable: true, enumerable: true });
