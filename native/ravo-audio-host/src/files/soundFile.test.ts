/*
 * Opens and loads sound files of many kinds, most of them put together from bytes in memory:
 * whole, joined, cut off or with wrong headings. Opening tells the frame count and whether the
 * file is cut off, loading gives the decoded channels or a clear error. The hand-made files share
 * one short list of samples, the compressed ones are made from the tone files, of which the first
 * is FLAC, the second MP3 and the third Ogg. These are read once and altered only in copies,
 * because several tests use them.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { levelAt } from "../sampler/testing/sound.ts";
import { loadRegisteredSample, loadSampleBuffer } from "./loadSample.ts";
import { readOggLayout } from "./oggLayout.ts";
import { sharedChannels } from "./sharedChannels.ts";
import { openSoundFile } from "./soundFile.ts";
import { aiff, bytes, chunk, TONE_FILES, testFile, testFolder, u16, u32, wav } from "./testing/soundFiles.ts";

/** Not known to the compiler, as where it is used. */
const DECODER: string = "node-web-audio-api";

/** Two channels, four frames. */
const SAMPLES = [0, -1, 0.5, -0.5, 0.25, 0.125, -0.75, 0.984375];

/** The samples as whole numbers of so many bytes, the lowest digits first. */
function whole(byteCount: number, offset = 0): Uint8Array {
  const digits = (sample: number) => {
    // With two bytes 0.5 becomes 16384, written as 0, 64. An offset of 128 gives the unsigned
    // samples of an 8-bit WAV file: -1 becomes 0, and 0.984375 becomes 254. `BigInt` throws on
    // fractions, so every sample has to be a multiple of 1/128.
    const value = BigInt(sample * 2 ** (8 * byteCount - 1) + offset);
    return Array.from({ length: byteCount }, (_, place) => Number((value >> BigInt(8 * place)) & 255n));
  };
  return bytes(SAMPLES.flatMap(digits));
}

/**
 * Reverses the bytes within each sample, as AIFF wants the highest first. With three bytes a
 * sample, places 3, 4 and 5 are taken from 5, 4 and 3.
 */
function turned(data: Uint8Array, sampleBytes: number): Uint8Array {
  return data.map((_, at) => data[at - (at % sampleBytes) + sampleBytes - 1 - (at % sampleBytes)]);
}

/**
 * Typed arrays use the byte order of the machine, so this fits a WAV file only where the lowest
 * byte comes first.
 */
const float32 = new Uint8Array(Float32Array.from(SAMPLES).buffer);
const float64 = new Uint8Array(Float64Array.from(SAMPLES).buffer);
/** The extended form keeps the real kind further behind. */
const extended = Buffer.from(wav(0xfffe, 2, 44_100, 24, whole(3)));
const formatEnd = extended.indexOf("data");
/**
 * These 24 bytes follow the usual 16 of the format chunk: the length of the rest, the valid bits,
 * the speakers (3 is left and right), and the real kind, 1 for whole numbers, at the start of a
 * 16-byte identifier.
 */
const extension = bytes(u16(22, true), u16(24, true), [3, 0, 0, 0], u16(1, true), new Uint8Array(14));
const extendedWav = bytes(extended.subarray(0, formatEnd), extension, extended.subarray(formatEnd));
// The lowest byte of the format chunk's length, which grows from 16 to 40.
extendedWav[extended.indexOf("fmt ") + 4] = 40;

test.each([
  ["wav, 8 bits", wav(1, 2, 44_100, 8, whole(1, 128))],
  ["wav, 16 bits", wav(1, 2, 44_100, 16, whole(2))],
  ["wav, 24 bits", wav(1, 2, 44_100, 24, whole(3))],
  ["wav, 32 bits", wav(1, 2, 44_100, 32, whole(4))],
  ["wav, float", wav(3, 2, 44_100, 32, float32)],
  ["wav, double", wav(3, 2, 44_100, 64, float64)],
  ["wav, extended", extendedWav],
  ["aiff, 8 bits", aiff(2, 8, 4, whole(1))],
  ["aiff, 16 bits", aiff(2, 16, 4, turned(whole(2), 2))],
  ["aiff, 24 bits", aiff(2, 24, 4, turned(whole(3), 3))],
  ["aifc, plain", aiff(2, 16, 4, turned(whole(2), 2), "NONE")],
  ["aifc, turned round", aiff(2, 16, 4, whole(2), "sowt")],
  ["aifc, float", aiff(2, 32, 4, turned(float32, 4), "fl32")],
])("%s is read to the sample", async (_, content) => {
  const { channels, sampleRate, frameCount } = await loadSampleBuffer(7, testFile(content));
  expect({ sampleRate, frameCount }).toEqual({ sampleRate: 44_100, frameCount: 4 });
  // Samples of even index belong to the left channel, those of odd index to the right. The
  // comparison is exact, as each sample fits even into 8 bits.
  expect(channels.map((channel) => [...channel])).toEqual(
    [0, 1].map((channel) => SAMPLES.filter((_, index) => index % 2 === channel)),
  );
  expect(channels[0].buffer).toBeInstanceOf(SharedArrayBuffer);
});

test.each(TONE_FILES)("%s is read at its own rate and length", async (path) => {
  const { channels, sampleRate, frameCount } = await loadSampleBuffer(7, path);
  expect({ sampleRate, frameCount }).toEqual({ sampleRate: 22_050, frameCount: 4410 });
  for (const [index, hz] of [441, 882].entries()) {
    expect(levelAt(hz, channels[index], sampleRate)).toBeCloseTo(-6, 0);
    // 1323 is 441 + 882, so this measures the other channel's tone. Swapped or mixed channels
    // would fail here.
    expect(levelAt(1323 - hz, channels[index], sampleRate)).toBeLessThan(-40);
  }
});

test("what the memory can't hold is told from a broken file: the song plays without it", async () => {
  // Two channels of 2 ** 40 frames need 8 TiB. The limit is checked before memory is reserved or a
  // block is read, so the empty source doesn't matter.
  const load = sharedChannels((async function* () {})(), 2, 2 ** 40);
  await expect(load).rejects.toMatchObject({ code: "sample_buffer_capacity" });
});

test("of a long compressed file only the part that is needed is decoded", async () => {
  const file = readFileSync(TONE_FILES[1]);
  // Its first frame holds no sound but the file's length.
  const frames = file.subarray(file.indexOf(0xff, 208));
  // The copies make a sound far longer than the two seconds asked for below, with no heading that
  // states its length.
  const long = testFile(bytes(...Array.from({ length: 200 }, () => frames)));
  const whole = await openSoundFile(long);
  const start = await openSoundFile(long, 2);
  let decoded = 0;
  for await (const [left] of start.blocks()) decoded += left.length;
  // The length is still that of the whole file, to within half a percent, although decoding stops
  // early.
  expect(start.frameCount / whole.frameCount).toBeCloseTo(1, 2);
  expect(decoded / start.sampleRate).toBeGreaterThan(2);
  expect(decoded / start.sampleRate).toBeLessThan(4);
});

test.each([
  ["an MP3 file that was joined from two", 0],
  ["one with a large picture in its middle", 2_000_000],
])("%s is heard to its end, though its heading knows only the first", async (_, pictureBytes) => {
  const one = readFileSync(TONE_FILES[1]);
  const joined = bytes(one, new Uint8Array(pictureBytes), one);
  const { channels, frameCount, sampleRate } = await loadSampleBuffer(7, testFile(joined));
  expect(frameCount).toBeGreaterThan(2 * 4410);
  // This stretch lies in the second copy. It leaves out the last 1000 frames, where the sound may
  // already have ended.
  expect(levelAt(441, channels[0].subarray(frameCount - 3000, frameCount - 1000), sampleRate)).toBeCloseTo(-6, 0);
});

/** Its heading tells how long it is. */
function longMp3(repeats: number): Uint8Array {
  const file = readFileSync(TONE_FILES[1]);
  const firstSound = file.indexOf(0xff, 208);
  const facts = Buffer.from(file.subarray(0, firstSound));
  // The frame count follows the four letters and four bytes of flags, highest byte first. It is
  // multiplied along with the sound, so that the heading stays true.
  const count = facts.indexOf("Info") + 8;
  facts.writeUInt32BE(facts.readUInt32BE(count) * repeats, count);
  return bytes(facts, ...Array.from({ length: repeats }, () => file.subarray(firstSound)));
}

const mp3 = longMp3(20);
/**
 * Without its first frame the file states no length. The place found in `mp3` fits here too, as
 * both begin with the same frame except for the count.
 */
const untold = longMp3(1300).subarray(mp3.indexOf(0xff, 208));
const ogg = readFileSync(TONE_FILES[2]);
const endless = Buffer.from(readFileSync(TONE_FILES[0]));
// A FLAC heading keeps the number of frames in 36 bits: the lower half of byte 21 and bytes 22 to
// 25. Zero means that it isn't known, and the upper half of byte 21 belongs to the sample size and
// has to stay.
endless[21] &= 0xf0;
endless.fill(0, 22, 26);
/** Two seconds of silence. */
const silentMp3 = (mode: number) =>
  Buffer.concat(Array(80).fill(Buffer.from([0xff, 0xfb, 0x90, mode, ...Array(413).fill(0)])));
// Each row has a whole file and one whose sound ends too early. Where two are joined, the first is
// complete and only the second is short. The mono row loses no bytes, but counts as cut off
// because decoding can't go past the change.
test.each([
  ["an MP3 file", mp3, mp3.subarray(0, -10_000)],
  ["a long MP3 file that doesn't say its length", untold, untold.subarray(0, -10)],
  ["an MP3 file that was joined from two", bytes(mp3, mp3), bytes(mp3, mp3.subarray(0, -10))],
  ["an MP3 file that goes on in mono, which the decoder can't,", silentMp3(0), bytes(silentMp3(0), silentMp3(0xc0))],
  ["a FLAC file that doesn't say its length", endless, endless.subarray(0, -10)],
  ["an Ogg file", ogg, bytes(ogg, ogg.subarray(0, -20))],
  ["an Ogg file with whole pages", ogg, bytes(ogg, ogg.subarray(0, ogg.lastIndexOf("OggS")))],
])("%s that was cut off is read as far as it goes, and known from a whole one", async (_, whole, cut) => {
  expect((await openSoundFile(testFile(whole))).isCutOff).toBe(false);
  const { isCutOff, frameCount } = await openSoundFile(testFile(cut));
  expect(isCutOff).toBe(true);
  expect(frameCount).toBeGreaterThan(0);
});

test("a recording of a station isn't called cut off, and doesn't count what was on the air before it", async () => {
  // The same missing end counts as cut off above, where the file begins with a whole frame. Here
  // the start is torn too, as when someone tunes in midway.
  expect((await openSoundFile(testFile(untold.subarray(100, -10)))).isCutOff).toBe(false);
  const lastPage = ogg.lastIndexOf("OggS");
  const recorded = new DataView(Uint8Array.from(bytes(ogg, ogg.subarray(lastPage))).buffer);
  // Clears the flags of the last two pages, so that neither is marked as the end, and lets them
  // finish at frames 2 ** 40 and 2 ** 40 + 4410. Only the step between them is the recording's
  // length.
  for (const [index, page] of [lastPage, ogg.length].entries()) {
    recorded.setUint8(page + 5, 0);
    recorded.setBigInt64(page + 6, BigInt(2 ** 40 + index * 4410), true);
  }
  expect(readOggLayout(recorded, 0, Number.POSITIVE_INFINITY)).toMatchObject({ isCutOff: false, frameCount: 4410 });
});

test.each([
  ["", 0x90, 381],
  [" that was padded", 0x92, 382],
])("a frame of an MP3 file%s is heard also when its first part fills it to the last bit", async (_, rates, room) => {
  // A heading of 4 bytes and side information of 32 come before the sound data. With 381 bytes of
  // data the frame has 417, with padding one more.
  const frame = Buffer.alloc(36 + room, 0xff);
  frame.fill(0, 4, 36);
  frame.writeUInt32BE(0xfffb0000 + rates * 0x100);
  // The length of the first part in bits, 381 * 8 = 3048, goes into the lower 12 bits of these two
  // bytes. The other side information stays zero.
  frame.writeUInt16BE(room * 8, 6);
  const silent = silentMp3(0);
  const { frameCount } = await openSoundFile(testFile(bytes(silent, frame, frame, silent)));
  // 80 silent frames, the two full ones and 80 more, with 1152 samples each. If one were skipped,
  // the count would be lower.
  expect(frameCount).toBe(162 * 1152);
});

test("a long MP3 file is decoded part by part, to the same sound as in one go", async () => {
  const long = longMp3(1300);
  const { OfflineAudioContext } = await import(DECODER);
  const decoded = vi.spyOn(OfflineAudioContext.prototype, "decodeAudioData");
  const { channels, frameCount } = await loadSampleBuffer(7, testFile(long));
  // Once to find out where it begins.
  expect(decoded).toHaveBeenCalledTimes(3);
  // This comes after the calls are counted, since it is one more. The context has the file's own
  // rate, so that decoding doesn't resample, and the copy has a buffer that holds nothing but the
  // file.
  const whole = await new OfflineAudioContext(1, 1, 22_050).decodeAudioData(Uint8Array.from(long).buffer);
  expect(frameCount).toBe(whole.length);
  const expected = new Float32Array(whole.length);
  whole.copyFromChannel(expected, 1, 0);
  // Not one sample may differ, also where two parts meet.
  expect(channels[1].findIndex((sample, index) => sample !== expected[index])).toBe(-1);
});

/** Its last chunk, whose length a recorder writes when it ends, comes to the end of the file. */
function unfinishedWav(dataBytes: number, data: Uint8Array): Uint8Array {
  const whole = Buffer.from(wav(1, 2, 44_100, 16, data));
  const start = whole.indexOf("data") + 8;
  // `start` is the first byte of sound, and the four bytes before it are the chunk's length, which
  // is replaced by whatever the recorder is meant to have left there.
  whole.writeUInt32LE(dataBytes, start - 4);
  return whole.subarray(0, start + data.length);
}

function rf64(dataBytes: number, after: Uint8Array = bytes()): Uint8Array {
  // Leaves out the first 12 bytes, which are written anew below. The largest 32-bit number as a
  // length means that the real one is in the "ds64" chunk.
  const chunks = unfinishedWav(2 ** 32 - 1, whole(2)).subarray(12);
  // The chunk holds the file's length, left at zero here, then that of the sound in 64 bits, of
  // which `u32` writes the lower half.
  const lengths = chunk("ds64", bytes(new Uint8Array(8), u32(dataBytes, true), new Uint8Array(16)), true);
  return bytes("RF64", u32(2 ** 32 - 1, true), "WAVE", lengths, chunks, after);
}

// A frame has 4 bytes, so 16 bytes of sound are 4 frames and 160 are 40. A length of zero means up
// to the file's end, while a stated one keeps the "cue " chunk out of the sound. In the last row
// 60 bytes are announced and 16 are there, which is accepted because the excess is just the 44
// bytes of headings.
test.each([
  ["a WAV file whose recorder died", unfinishedWav(0, whole(2)), 4],
  ["one that begins with silence", unfinishedWav(0, new Uint8Array(160)), 40],
  ["a long WAV file with more behind its sound", rf64(16, chunk("cue ", bytes([1, 2, 3, 4]), true)), 4],
  ["a long WAV file whose recorder died", rf64(0), 4],
  ["one in the later form for long files", bytes("BW64", rf64(16).subarray(4)), 4],
  ["a WAV file that counts its headings as sound", unfinishedWav(16 + 44, whole(2)), 4],
])("%s is read to its end", async (_, content, frames) => {
  expect((await openSoundFile(testFile(content))).frameCount).toBe(frames);
});

const flac = readFileSync(TONE_FILES[0]);
test.each([
  ["a FLAC file", flac],
  ["one that doesn't say its length", endless],
])("%s is whole also when a title follows its sound", async (_, file) => {
  const { frameCount } = await openSoundFile(testFile(flac));
  // "TAG" and 125 bytes form the 128-byte title block known from MP3 files. It must neither count
  // as sound nor make the end look torn.
  const titled = testFile(bytes(file, "TAG", new Uint8Array(125)));
  expect(await openSoundFile(titled)).toMatchObject({ frameCount, isCutOff: false });
});

// `with` returns a changed copy, so `flac` itself stays whole. Setting the last bit of byte 20 and
// the upper half of byte 21 states 32 bits a sample. Setting the lower half of byte 21 states at
// least 15 * 2 ** 32 frames, over 33 days at 22050 Hz.
test.each<[string, Uint8Array, string, RegExp]>([
  ["an empty file", bytes(), "decode_failed", /wasn't copied/],
  ["a text", bytes("This is no sound, but it is long enough to be one."), "decode_failed", /no sound file/],
  [
    "a WAV file that was cut off",
    wav(1, 2, 44_100, 16, new Uint8Array(400)).subarray(0, 300),
    "decode_failed",
    /ends before its sound/,
  ],
  ["a WAV file without sound", wav(1, 2, 44_100, 16, bytes()), "decode_failed", /holds no sound/],
  [
    "a WAV file that lacks its format",
    chunk("RIFF", bytes("WAVE", chunk("data", whole(2), true)), true),
    "decode_failed",
    /what it is like/,
  ],
  ["a WAV file at 1 Hz", wav(1, 2, 1, 16, whole(2)), "decode_failed", /makes no sense/],
  ["a WAV file of another codec", wav(0x11, 2, 44_100, 16, whole(2)), "unsupported_format", /compressed/],
  ["an AIFF file that promises more", aiff(2, 16, 400, whole(2)), "decode_failed", /ends before its sound/],
  ["an AIFF file of another codec", aiff(2, 16, 4, whole(2), "ima4"), "unsupported_format", /compressed/],
  ["a FLAC file that was cut off", flac.subarray(0, 3000), "decode_failed", /ends before its sound/],
  ["a FLAC file with a wrong byte", flac.with(3000, flac[3000] ^ 255), "decode_failed", /ends before its sound/],
  [
    "a FLAC file in stereo with 32 bits",
    flac.with(20, flac[20] | 1).with(21, flac[21] | 0xf0),
    "decode_failed",
    /32 bits/,
  ],
  ["a FLAC file that claims to last for days", flac.with(21, flac[21] | 15), "too_large", /too long/],
  ["the first bytes of an Ogg file", readFileSync(TONE_FILES[2]).subarray(0, 40), "decode_failed", /./],
])("%s ends in a clear error", async (_, content, code, message) => {
  await expect(loadSampleBuffer(1, testFile(content))).rejects.toMatchObject({
    name: "SoundFileError",
    code,
    message: expect.stringMatching(message),
  });
});

test("a float file's broken samples are silent, and a missing file is an error like others", async () => {
  const broken = wav(3, 1, 8000, 32, new Uint8Array(Float32Array.of(0.5, Number.NaN, Number.NEGATIVE_INFINITY).buffer));
  expect([...(await loadSampleBuffer(1, testFile(broken))).channels[0]]).toEqual([0.5, 0, 0]);
  // The failure to open the file is turned into a `SoundFileError` as well, so callers need to
  // handle only one kind.
  await expect(openSoundFile(join(testFolder(), "none.wav"))).rejects.toMatchObject({ code: "decode_failed" });
});

test("six speakers are played by two, none left out: the middle by both, the pairs each by its own side", async () => {
  // In frame n only speaker n sounds, so column n of the result shows where that speaker went and
  // how loud.
  const frames = Array.from({ length: 6 }, (_, frame) =>
    Array.from({ length: 6 }, (_, speaker) => +(speaker === frame)),
  );
  const path = testFile(wav(3, 6, 48_000, 32, new Uint8Array(Float32Array.from(frames.flat()).buffer)));
  const { channels } = await loadSampleBuffer(1, path);
  // The channels hold 32-bit floats, so the expected share has to be rounded the same way to be
  // equal.
  const share = Math.fround(Math.SQRT1_2);
  expect(channels.map((channel) => [...channel])).toEqual([
    [1, 0, share, share, share, 0],
    [0, 1, share, share, 0, share],
  ]);
});

test("a registered sample's loop is counted at its own rate, its layers at that of the registration", async () => {
  const folder = testFolder();
  const absolutePath = join(folder, "loop.wav");
  writeFileSync(absolutePath, wav(1, 1, 24_000, 16, new Uint8Array(2000)));
  const registration = { assetId: "a", absolutePath, format: "wav", bufferId: 5, usage: "instrument" } as const;
  // The loop is given at 48000 Hz but the file has 24000, so frame 200 becomes 200 * 24000 / 48000
  // = 100, and 1000 becomes 500.
  const sample = await loadRegisteredSample({
    ...registration,
    sampleRate: 48_000,
    loopStartFrame: 200,
    loopEndFrame: 1000,
  });
  expect(sample).toMatchObject({
    id: 5,
    sampleRate: 24_000,
    layerSampleRate: 48_000,
    loopStartFrame: 100,
    loopEndFrame: 500,
  });
  // A loop point of null counts as none: the property is left out, not set to 0.
  expect(await loadRegisteredSample({ ...registration, loopStartFrame: null })).not.toHaveProperty("loopStartFrame");
});
