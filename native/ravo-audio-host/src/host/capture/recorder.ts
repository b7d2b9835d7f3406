import { randomUUID } from "node:crypto";
import { copyFile, mkdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { createSoundWriter, type SoundWriter } from "../../files/soundWriter.ts";
import { missingFrames, type SoundRing, takeAll } from "../live/soundRing.ts";
import { logError } from "../log.ts";
import { Turns } from "../turns.ts";

/** Much less than the ring holds. */
const WRITE_MS = 50;

export interface RecorderFormat {
  channels: 1 | 2;
  sampleRate: number;
}

/** Writes what comes into a ring to a file, so that a take may be of any length. */
export class Recorder {
  readonly #ring: SoundRing;
  readonly #writer: SoundWriter;
  readonly #file: string;
  readonly #channels: number;
  readonly #turns = new Turns();
  readonly #timer: NodeJS.Timeout;
  #missingFrames = 0;
  #hasFailed = false;

  private constructor(ring: SoundRing, writer: SoundWriter, file: string, channels: number) {
    this.#ring = ring;
    this.#writer = writer;
    this.#file = file;
    this.#channels = channels;
    this.#timer = setInterval(() => this.#write(), WRITE_MS);
  }

  /** The studio removes files with such a name when it starts, should this program end before its time. */
  static async start(ring: SoundRing, folder: string, format: RecorderFormat): Promise<Recorder> {
    await mkdir(folder, { recursive: true });
    const file = join(folder, `.ravo-audio-host-${randomUUID()}.tmp`);
    const writer = await createSoundWriter(file, { container: "wav", encoding: "int24", ...format });
    return new Recorder(ring, writer, file, format.channels);
  }

  get missingFrames(): number {
    return this.#missingFrames;
  }

  /** Moves the take to its place and answers how many frames it has. */
  async finish(outputFile: string): Promise<number> {
    clearInterval(this.#timer);
    await this.#write();
    const frameCount = await this.#writer.finish();
    await move(this.#file, outputFile);
    return frameCount;
  }

  async discard(): Promise<void> {
    clearInterval(this.#timer);
    await this.#turns.take(() => this.#writer.discard());
  }

  #write(): Promise<void> {
    return this.#turns.take(async () => {
      if (this.#hasFailed) return;
      try {
        await this.#writer.write(takeAll(this.#ring).slice(0, this.#channels));
        await this.#fillGap();
      } catch (error) {
        // What has been written is still worth having.
        this.#hasFailed = true;
        logError(`The recording breaks off: ${(error as Error).message}`);
      }
    });
  }

  /** Sound that was lost leaves silence behind, or all that follows would come too early. */
  async #fillGap() {
    const frames = missingFrames(this.#ring) - this.#missingFrames;
    if (frames === 0) return;
    this.#missingFrames += frames;
    await this.#writer.write(Array.from({ length: this.#channels }, () => new Float32Array(frames)));
  }
}

async function move(from: string, to: string) {
  try {
    await rename(from, to);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
    await copyFile(from, to);
    await rm(from);
  }
}
