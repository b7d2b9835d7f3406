/**
 * Tells Apple's systems from the rest; without a navigator the answer is "other".
 */
export type KeyboardPlatform = "mac" | "other";

export function detectKeyboardPlatform(): KeyboardPlatform {
  const { platform = "", userAgent = "" } = globalThis.navigator ?? {};
  return /mac|iphone|ipad|ipod/i.test(platform) || /mac os x/i.test(userAgent) ? "mac" : "other";
}
