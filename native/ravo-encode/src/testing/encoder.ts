import { spawnSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";

export const LAUNCHER = join(import.meta.dirname, "../../target/release/ravo-encode");

/** Not written where it is imported: the package's own types would bring those of a page into the whole project. */
const DECODER: string = "node-web-audio-api";

interface DecodedSound {
  length: number;
  numberOfChannels: number;
  getChannelData(channel: number): Float32Array;
}

interface Decoder {
  OfflineAudioContext: new (
    channels: number,
    length: number,
    sampleRate: number,
  ) => { decodeAudioData(file: ArrayBuffer): Promise<DecodedSound> };
}

/** What the program says in the end, and its exit status. */
export function runEncoder(args: string[], { launcher = LAUNCHER, env = process.env } = {}) {
  const { stdout, status } = spawnSync(launcher, args, { encoding: "utf8", env });
  return { status, ...JSON.parse(stdout.trimEnd().split("\n").at(-1)!) };
}

/** Encodes interleaved samples in a folder of the test's own. */
export function encode(
  folder: string,
  samples: Float32Array | Uint8Array,
  channels: number,
  sampleRate: number,
  codec: string,
) {
  const input = join(folder, "in.f32");
  const output = join(folder, "out");
  writeFileSync(input, samples);
  const shape = ["--sample-rate", String(sampleRate), "--channels", String(channels)];
  return { output, ...runEncoder(["--input", input, "--output", output, ...shape, "--format", ...codec.split(" ")]) };
}

/** The interleaved samples of a file, as a decoder of another maker reads them. */
export async function decode(path: string, sampleRate: number): Promise<Float32Array> {
  const { OfflineAudioContext }: Decoder = await import(DECODER);
  const file = new Uint8Array(await readFile(path)).buffer;
  const sound = await new OfflineAudioContext(1, 1, sampleRate).decodeAudioData(file);
  const { length, numberOfChannels } = sound;
  const channels = Array.from({ length: numberOfChannels }, (_, channel) => sound.getChannelData(channel));
  return Float32Array.from({ length: length * numberOfChannels }, (_, index) => {
    return channels[index % numberOfChannels][Math.floor(index / numberOfChannels)];
  });
}
