/*
 * Checks the functions that prepare a page's globals, using plain objects in place of a real
 * navigator or scope. One test locks the media devices, the other fills gaps in Web Crypto.
 */
import { expect, it, vi } from "vitest";
import { ensureCryptoPolyfillForTarget, lockMediaDevices } from "./pageGlobals.ts";

it("takes the page's devices away for good", async () => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  class MediaDevices {
    getUserMedia = async () => "stream";
  }
  const browser = { mediaDevices: new MediaDevices() };
  const bare: { mediaDevices?: MediaDevices } = {};
  lockMediaDevices(browser);
  lockMediaDevices(bare);
  for (const devices of [browser.mediaDevices, bare.mediaDevices!]) {
    await expect(devices.getUserMedia()).rejects.toMatchObject({ name: "NotAllowedError" });
    // `Object.assign` throws when it meets a property that can't be written, so this shows that
    // the replacement can't be undone by assignment.
    expect(() => Object.assign(devices, { getUserMedia: () => "stream" })).toThrow(TypeError);
  }
  expect(console.warn).not.toHaveBeenCalled();

  // `defineProperty` makes a fixed property by default, so replacing it throws; that costs one
  // warning and leaves the other members to be replaced.
  const stubborn = Object.defineProperty({}, "getUserMedia", { value: 1 });
  lockMediaDevices({ mediaDevices: stubborn });
  expect(console.warn).toHaveBeenCalledExactlyOnceWith("[renderer] Could not override", "getUserMedia");
  expect(stubborn).toHaveProperty("enumerateDevices");
  vi.restoreAllMocks();
});

it("completes a scope's Web Crypto", () => {
  const without: { crypto?: typeof crypto } = {};
  ensureCryptoPolyfillForTarget(without, crypto);
  expect(without.crypto).toBe(crypto);
  const own = () => "own";
  const partly = { crypto: { getRandomValues: own } as unknown as typeof crypto };
  ensureCryptoPolyfillForTarget(partly, crypto);
  expect(partly.crypto.subtle).toBe(crypto.subtle);
  expect(partly.crypto.getRandomValues).toBe(own);
  const empty = { crypto: {} as typeof crypto };
  ensureCryptoPolyfillForTarget(empty, crypto);
  // Works only because the added function is bound to the platform's crypto; called on
  // `empty.crypto` unbound, it would reject its receiver.
  expect(empty.crypto.getRandomValues(new Uint8Array(4))).toHaveLength(4);
});
