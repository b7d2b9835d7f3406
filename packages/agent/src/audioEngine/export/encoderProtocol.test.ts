/*
 * Checks both ends of the exchange with the encoder: the arguments built for a request and the
 * reading of what it printed. No encoder runs; its output is made up as text.
 */
import { expect, it } from "vitest";
import { parseRavoEncodeOutput, type RavoEncodeEncoding, ravoEncodeArgs } from "./encoderProtocol.ts";

it.each<[RavoEncodeEncoding, string]>([
  [{ format: "wav", bitDepth: "32f", sampleRate: 48000 }, "--format wav --bit-depth 32f"],
  [{ format: "flac", bitDepth: 24, sampleRate: 48000 }, "--format flac --bit-depth 24"],
  [{ format: "mp3", bitrateKbps: 64, sampleRate: 48000 }, "--format mp3 --bitrate 64"],
])("asks for %j", (encoding, codec) => {
  // The path with a space stays one argument, without quotes.
  expect(ravoEncodeArgs({ inputPath: "/in put", outputPath: "/out", encoding, channels: 1 })).toEqual([
    ...["--input", "/in put", "--output", "/out", "--sample-rate", "48000", "--channels", "1"],
    ...codec.split(" "),
  ]);
});

const result = { bytes: 5, frames: 1, peak: 0, clippedSamples: 0 };
const success = (fields = {}) => JSON.stringify({ ok: true, ...result, more: 1, ...fields });

it("reads the last line that isn't empty", () => {
  // The earlier failure line is ignored, a peak below 0 passes as a finite number, and the unknown
  // field "more" is dropped.
  expect(parseRavoEncodeOutput(`10 %\r\n{"ok":false}\r\n  ${success({ bytes: 5.0, peak: -1 })} \r\n\r\n`)).toEqual({
    ...result,
    peak: -1,
  });
});

it.each([
  ["", "ravo-encode returned no result"],
  [`${success()}\ndone`, "ravo-encode returned no result"],
  ["[1]", "ravo-encode returned no result"],
  ['{"ok":false,"code":"no_space","message":"Disk full"}', "ravo-encode failed (no_space): Disk full"],
  ['{"ok":"true","code":5}', "ravo-encode failed (encode_failed): unknown error"],
  [success({ bytes: 0 }), "ravo-encode returned a malformed result"],
  [success({ frames: 1.5 }), "ravo-encode returned a malformed result"],
  [success({ peak: null }), "ravo-encode returned a malformed result"],
  [success({ clippedSamples: -1 }), "ravo-encode returned a malformed result"],
])("finds no result in %j", (output, message) => {
  // An Error here compares the whole message, where a plain string would match a part of it.
  expect(() => parseRavoEncodeOutput(output)).toThrow(new Error(message));
});
