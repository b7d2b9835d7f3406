/*
 * Runs the built program through its launcher and checks both the file and the JSON answer. Each
 * test has a fresh folder, where the helpers put the samples as in.f32 and expect the result as
 * out. Decoding is left to a separate library, so a mistake in writing isn't hidden by the same
 * mistake in reading. The launcher has to be built before these tests run.
 */
import { createHash } from "node:crypto";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { decode, encode, LAUNCHER, runEncoder } from "./testing/encoder.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "ravo-encode-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Samples that each have their place among whole numbers of so many bits. */
function wholeSamples(length: number, bits: number): Float32Array {
  const full = 2 ** (bits - 1);
  return Float32Array.from({ length }, (_, index) => {
    // The lowest value, silence, the highest value and the smallest step: in 16 bits -1, 0,
    // 32767/32768 and 1/32768.
    if (index < 4) return [-1, 0, (full - 1) / full, 1 / full][index];
    // Rounded to a multiple of 1 / full, so that toWholeSamples adds no chance to it and the test
    // can ask for equality.
    return Math.round(full * 0.7 * Math.sin(index / 9) * Math.sin(index / 5000)) / full;
  });
}

// The last number is the precision of the samples, not of the file: 32f is tested with 24 bits,
// which a 32-bit float holds exactly.
test.each([
  ["wav --bit-depth 16", 2, 48000, 16],
  ["wav --bit-depth 24", 1, 44100, 24],
  ["wav --bit-depth 32f", 2, 96000, 24],
  ["flac --bit-depth 16", 1, 88200, 16],
  ["flac --bit-depth 24", 2, 96000, 24],
])("%s keeps every sample", async (codec, channels, sampleRate, bits) => {
  // More than one block, and an odd number of bytes in 24 bits.
  const frames = 100_001;
  const samples = wholeSamples(frames * channels, bits);
  const { output, ...answer } = encode(folder, samples, channels, sampleRate, codec);
  const bytes = statSync(output).size;
  // The peak is 1 because the first sample is -1, and that isn't clipped: only what is above 1
  // counts.
  expect(answer).toEqual({ status: 0, ok: true, bytes, frames, peak: 1, clippedSamples: 0 });
  const decoded = await decode(output, sampleRate);
  expect(decoded).toHaveLength(samples.length);
  // Gives the index of the first sample that differs, or -1 if none does.
  expect(samples.findIndex((sample, index) => sample !== decoded[index])).toBe(-1);
  expect(readdirSync(folder).sort()).toEqual(["in.f32", "out"]);
});

test("a FLAC file describes its sound", () => {
  const samples = wholeSamples(10_000, 16);
  const heading = readFileSync(encode(folder, samples, 2, 44100, "flac --bit-depth 16").output).subarray(0, 42);
  // The sample rate takes the upper 20 of these 24 bits, so the shift drops the other 4.
  expect(heading.readUIntBE(18, 3) >> 4).toBe(44100);
  // 10,000 interleaved samples in stereo are 5000 frames.
  expect(heading.readUInt32BE(22)).toBe(5000);
  // The heading holds an MD5 of the sound as whole numbers, so the floats are scaled back to 16
  // bits first.
  const sound = Int16Array.from(samples, (sample) => sample * 2 ** 15);
  expect(heading.toString("hex", 26)).toBe(createHash("md5").update(sound).digest("hex"));
});

test("bits are dropped without distortion, and silence stays silent", async () => {
  // With 0.4 of a 16-bit step, rounding to the nearest would make every sample 0 and the tone
  // would be gone.
  const level = 0.4 / 2 ** 15;
  const tone = (frame: number) => Math.sin((2 * Math.PI * 500 * frame) / 48000);
  const samples = Float32Array.from({ length: 96000 }, (_, frame) => (frame < 48000 ? level * tone(frame) : 0));
  const decoded = await decode(encode(folder, samples, 1, 48000, "wav --bit-depth 16").output, 48000);
  // Measures how much of a sine at a multiple of 500 Hz is in the first second. A sine times
  // itself sums to half the frame count, here 24000, so the division gives its amplitude.
  const levelAt = (multiple: number) =>
    decoded.subarray(0, 48000).reduce((sum, sample, frame) => sum + sample * tone(multiple * frame), 0) / 24000;
  expect(levelAt(1) / level).toBeCloseTo(1, 1);
  // Distortion would show up at three times the frequency, 1500 Hz.
  expect(Math.abs(levelAt(3) / level)).toBeLessThan(0.03);
  expect(decoded.subarray(48000).every((sample) => sample === 0)).toBe(true);
});

test.each([
  [64, 1, 48000],
  [128, 2, 44100],
  [192, 1, 44100],
  [256, 2, 48000],
  [320, 2, 44100],
])("an MP3 at %i kbit/s keeps length and level", async (bitrate, channels, sampleRate) => {
  const samples = Float32Array.from({ length: sampleRate * channels }, (_, index) => {
    // The division by channels gives both sides of a stereo frame the same value.
    return 0.5 * Math.sin((2 * Math.PI * 441 * Math.floor(index / channels)) / sampleRate);
  });
  const { output, ok, frames } = encode(folder, samples, channels, sampleRate, `mp3 --bitrate ${bitrate}`);
  expect({ ok, frames }).toEqual({ ok: true, frames: sampleRate });
  // MPEG-1 Layer III at that very rate.
  expect(readFileSync(output).readUInt16BE(0)).toBe(0xfffb);
  const decoded = await decode(output, sampleRate);
  // 44100 / 1152 = 38.28 is no whole number of MP3 frames, so the length only fits if the decoder
  // drops the silence that the heading describes.
  expect(decoded).toHaveLength(samples.length);
  // From the first to the last sample.
  expect(samples.findIndex((sample, index) => Math.abs(sample - decoded[index]) > 0.02)).toBe(-1);
});

test("counts what is above full scale as clipped, unless the file keeps it", async () => {
  // Two samples are above full scale, 1.5 and -1.25; -1 is just at it.
  const samples = Float32Array.of(0.5, 1.5, -1, -1.25);
  const floats = encode(folder, samples, 1, 48000, "wav --bit-depth 32f");
  expect(floats).toMatchObject({ peak: 1.5, clippedSamples: 0 });
  expect(await decode(floats.output, 48000)).toEqual(samples);
  const { output, peak, clippedSamples } = encode(folder, samples, 1, 48000, "wav --bit-depth 24");
  expect({ peak, clippedSamples }).toEqual({ peak: 1.5, clippedSamples: 2 });
  // Whole numbers reach down to -1 but stop one step short of 1, so 1.5 becomes 1 - 2 ** -23.
  expect(await decode(output, 48000)).toEqual(Float32Array.of(0.5, 1 - 2 ** -23, -1, -1));
});

// In stereo a frame has 8 bytes: 1001 bytes leave a remainder, while 8 zero bytes are valid input,
// so there only the arguments can be at fault.
test.each<[string, Uint8Array | Float32Array, string]>([
  ["input_invalid", new Uint8Array(1001), "wav --bit-depth 16"],
  ["input_invalid", new Uint8Array(0), "mp3 --bitrate 128"],
  ["input_invalid", Float32Array.of(0, Number.NaN), "flac --bit-depth 24"],
  ["invalid_arguments", new Uint8Array(8), "flac --bit-depth 32f"],
  ["invalid_arguments", new Uint8Array(8), "mp3"],
  ["invalid_arguments", new Uint8Array(8), "ogg"],
])("refuses with %s and leaves the old file alone", (code, input, codec) => {
  writeFileSync(join(folder, "out"), "old");
  const answer = encode(folder, input, 2, 48000, codec);
  expect(answer).toMatchObject({ status: 1, ok: false, code });
  expect(readFileSync(join(folder, "out"), "utf8")).toBe("old");
  expect(readdirSync(folder).sort()).toEqual(["in.f32", "out"]);
});

test("names the file that can't be read or written", () => {
  const codec = ["--sample-rate", "48000", "--channels", "1", "--format", "wav", "--bit-depth", "16"];
  const run = (input: string, output: string) =>
    runEncoder(["--input", join(folder, input), "--output", join(folder, output), ...codec]);
  writeFileSync(join(folder, "in"), new Float32Array(9));
  expect(run("missing", "out")).toMatchObject({ ok: false, code: "input_unreadable" });
  expect(run("in", "missing/out")).toMatchObject({ ok: false, code: "output_unwritable" });
  // Neither the missing folder nor a partial file has been made.
  expect(readdirSync(folder)).toEqual(["in"]);
});

test.runIf(existsSync("/dev/full"))("a full disk leaves no file", () => {
  // The program writes to out.partial before it renames it, so this link sends its writes to a
  // device that is always full.
  symlinkSync("/dev/full", join(folder, "out.partial"));
  const answer = encode(folder, new Float32Array(9), 1, 48000, "flac --bit-depth 16");
  expect(answer).toMatchObject({ ok: false, code: "no_space", message: "The disk is full." });
  // The link is gone as well, since a failed run removes out.partial.
  expect(readdirSync(folder)).toEqual(["in.f32"]);
});

test.skipIf(process.platform === "win32")("says when there is no Node that can run it", () => {
  const launcher = join(folder, "native/ravo-encode/target/release/ravo-encode");
  mkdirSync(join(launcher, ".."), { recursive: true });
  copyFileSync(LAUNCHER, launcher);
  // Stands in for Node and prints 20 whatever it is asked.
  writeFileSync(join(folder, "node"), "#!/bin/sh\necho 20\n", { mode: 0o755 });
  // The folder comes first, so this node is found before one that is installed in the system
  // folders.
  const env = { PATH: `${folder}:/usr/bin:/bin` };
  expect(runEncoder([], { launcher, env })).toMatchObject({ status: 1, ok: false, code: "node_missing" });
});
