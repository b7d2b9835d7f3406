/*
 * Covers the version checks on a host's answer and the shape in which failures reach the page. The
 * expected texts hold protocol 2 and ABI 4 as literals, so raising either constant means changing
 * them here as well.
 */
import { expect, it } from "vitest";
import { AudioSidecarError, toAudioSidecarIpcError } from "./sidecarError.ts";
import { assertEngineAbiSupported, assertProtocolVersionSupported, sidecarProtocolMismatchMessage } from "./version.ts";

// Studio's 2 lies above 1-1, below 3-5 and inside 2-3, whose ends count as supported. A host that
// names no range passes.
it.each([
  [1, 1, "older than Studio; rebuild it with `"],
  [3, 5, "newer than Studio; rebuild Studio from the same checkout."],
  [2, 3, undefined],
  [undefined, undefined, undefined],
])("judges a host that speaks protocols %s to %s", (minimumProtocolVersion, maximumProtocolVersion, problem) => {
  const message = sidecarProtocolMismatchMessage({ minimumProtocolVersion, maximumProtocolVersion });
  if (problem === undefined) expect(message).toBeUndefined();
  else {
    expect(message).toContain(
      `ravo-audio-host speaks protocol ${minimumProtocolVersion}-${maximumProtocolVersion}, but Studio needs protocol 2. `,
    );
    expect(message).toContain(`The audio host binary is ${problem}`);
  }
});

it("refuses a host of another engine or protocol", () => {
  const unsupported = expect.objectContaining({ code: "unsupported_version", recoverable: false });
  expect(() => assertEngineAbiSupported({ engineAbiVersion: 3 })).toThrow(unsupported);
  expect(() => assertProtocolVersionSupported({ minimumProtocolVersion: 3, maximumProtocolVersion: 5 })).toThrow(
    unsupported,
  );
  // Passes by not throwing.
  assertEngineAbiSupported({ engineAbiVersion: 4 });
});

it("tells the page of a failure", () => {
  // The error's own path wins over the given one, which only fills in when there is none.
  const known = new AudioSidecarError("timeout", "late", { recoverable: true, binaryPath: "/own" });
  expect(toAudioSidecarIpcError(known, "/given")).toEqual({
    code: "timeout",
    message: "late",
    recoverable: true,
    binaryPath: "/own",
  });
  const other = { code: "runtime_error", recoverable: false, binaryPath: "/given" };
  expect(toAudioSidecarIpcError(new Error("odd"), "/given")).toEqual({ ...other, message: "odd" });
  // A thrown value needn't be an Error: the number 5 becomes the message "5".
  expect(toAudioSidecarIpcError(5, "/given")).toEqual({ ...other, message: "5" });
});
