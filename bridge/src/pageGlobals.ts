/**
 * Sound comes in through the audio host, so the page has no microphone, camera or screen to ask for, also when the
 * browser would offer them.
 */
export function lockMediaDevices(navigator: object): void {
  try {
    const devices = (navigator as { mediaDevices?: object }).mediaDevices;
    if (devices) replaceMembers(devices);
    else fix(navigator, "mediaDevices", Object.freeze({ ...REPLACEMENTS }));
    console.info("[renderer] Successfully mocked navigator.mediaDevices");
  } catch (error) {
    console.error("[renderer] Failed to mock mediaDevices:", error);
  }
}

const REPLACEMENTS = {
  async enumerateDevices() {
    console.info("[renderer] Blocked enumerateDevices");
    return [];
  },
  async getUserMedia() {
    console.info("[renderer] Blocked getUserMedia");
    throw new DOMException("Media access is disabled in Corvane", "NotAllowedError");
  },
  async getDisplayMedia() {
    throw new DOMException("Display media disabled", "NotAllowedError");
  },
  addEventListener() {},
  removeEventListener() {},
  dispatchEvent: () => false,
  ondevicechange: null,
  getSupportedConstraints: () => ({}),
};

function replaceMembers(devices: object): void {
  for (const [name, replacement] of Object.entries(REPLACEMENTS)) {
    try {
      fix(devices, name, replacement);
    } catch {
      console.warn("[renderer] Could not override", name);
    }
  }
}

function fix(owner: object, name: string, value: unknown): void {
  Object.defineProperty(owner, name, { value, enumerable: true, writable: false, configurable: false });
}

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
