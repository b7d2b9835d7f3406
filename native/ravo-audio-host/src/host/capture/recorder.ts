import { randomUUID } from "node:crypto";
import { copyFile, mkdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { whenFree } from "@corvane/sound-catalog";
import { createGrowingSound, type GrowingSound } from "../../files/soundWriter.ts";
import { lackingFrames, missingFrames, renewals, type SoundRing, takeAll } from "../live/soundRing.ts";
import { logError } from "../log.ts";
import { Turns } from "../turns.ts";
import { LateSound } from "./lateSound.ts";

/** How often the recorder empties the ring into the file. The ring holds much more. */
const WRITE_MS = 50;
/** An input to which nothing is connected gives no more than this, or than a hundredth of what the other one gives. */
const NOISE = 0.001;

interface RecorderOptions {
  folder: string;
  channels: 1 | 2;
  sampleRate: number;
  /** Called when the file can no longer be written. */
  onBreak: (error: Error) => void;
}

/** Writes what comes into a ring to a file, so that a take may be of any length. */
export class Recorder {
  /** Where the take lies until it is moved to its place. */
  readonly file: string;
  readonly #ring: SoundRing;
  readonly #sound: GrowingSound;
  readonly #channels: number;
  readonly #onBreak: (error: Error) => void;
  readonly #turns = new Turns();
  readonly #timer: NodeJS.Timeout;
  readonly #late = new LateSound();
  /** The highest in each channel. */
  readonly #peaks: number[];
  #missingFrames = 0;
  #knownMissingFrames = 0;
  #lastGapFrame = 0;
  #isBroken = false;
  #lastSoundMs = performance.now();

  private constructor(ring: SoundRing, sound: GrowingSound, file: string, { channels, onBreak }: RecorderOptions) {
    this.file = file;
    this.#ring = ring;
    this.#sound = sound;
    this.#channels = channels;
    this.#peaks = Array.from({ length: channels }, () => 0);
    this.#onBreak = onBreak;
    this.#timer = setInterval(() => this.#write(), WRITE_MS);
  }

  /**
   * The file has a name that nobody clears away, and can be listened to from the start: this program may end any time.
   */
  static async start(ring: SoundRing, options: RecorderOptions): Promise<Recorder> {
    const { folder, channels, sampleRate } = options;
    await mkdir(folder, { recursive: true });
    const file = join(folder, `take-${randomUUID()}.wav`);
    const sound = await createGrowingSound(file, { container: "wav", encoding: "int24", channels, sampleRate });
    return new Recorder(ring, sound, file, options);
  }

  /** How many frames the input failed to deliver. Silence stands in their place. */
  get missingFrames(): number {
    return this.#missingFrames + Math.max(this.#late.lostFrames, lackingFrames(this.#ring));
  }

  /** Behind the last place in the take where they stand. */
  get lastGapFrame(): number {
    return this.#lastGapFrame;
  }

  /** True when sound came that could no longer be written. */
  get isBroken(): boolean {
    return this.#isBroken;
  }

  get frameCount(): number {
    return this.#sound.frameCount;
  }

  /** When sound has last come, also if it was silence. */
  get lastSoundMs(): number {
    return this.#lastSoundMs;
  }

  /** Writes the rest. The take stays where it is. */
  async finish(): Promise<void> {
    clearInterval(this.#timer);
    await this.#write(true);
    await this.#centre().catch((error) => logError(`A take stays on one side: ${error.message}`));
    await this.#sound.close().catch((error) => this.#break(error));
  }

  /** Moves the take to its place. If that fails, it can be called again with another place. */
  async moveTo(place: string): Promise<void> {
    try {
      await whenFree(() => rename(this.file, place));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
      await copyTo(this.file, place);
    }
  }

  async discard(): Promise<void> {
    await rm(this.file, { force: true });
  }

  #write(isEnd = false): Promise<void> {
    return this.#turns.take(async () => {
      if (this.#isBroken) return;
      try {
        const sound = takeAll(this.#ring).slice(0, this.#channels);
        if (sound[0]!.length > 0) this.#lastSoundMs = performance.now();
        for (const [channel, samples] of sound.entries()) {
          const peak = samples.reduce((highest, sample) => Math.max(highest, Math.abs(sample)), 0);
          this.#peaks[channel] = Math.max(this.#peaks[channel]!, peak);
        }
        await this.#sound.write(this.#late.join(sound, lackingFrames(this.#ring), renewals(this.#ring)));
        const lost = missingFrames(this.#ring) - this.#missingFrames;
        this.#missingFrames += lost;
        if (lost > 0 || isEnd) await this.#writeSilence(lost + this.#late.takeSilence());
        this.#noteGap();
      } catch (error) {
        this.#break(error as Error);
      }
    });
  }

  /** One microphone at a card with two inputs is heard on one side, and no panning brings it to the middle. */
  async #centre() {
    const loudest = Math.max(...this.#peaks);
    // In a soft take, both sides may lie near the noise.
    const isOneSided = Math.min(...this.#peaks) < Math.min(0.1 * loudest, Math.max(NOISE, 0.01 * loudest));
    if (isOneSided) await this.#sound.spread(this.#peaks.indexOf(loudest));
  }

  #noteGap() {
    const { missingFrames } = this;
    if (missingFrames > this.#knownMissingFrames) this.#lastGapFrame = this.frameCount;
    this.#knownMissingFrames = missingFrames;
  }

  /** Gives up writing after an error. What has been written is kept. */
  #break(error: Error) {
    if (this.#isBroken) return;
    this.#isBroken = true;
    this.#onBreak(error);
  }

  /** Writes silence in the place of lost sound, or all that follows would come too early. */
  async #writeSilence(frames: number) {
    await this.#sound.write(Array.from({ length: this.#channels }, () => new Float32Array(frames)));
  }
}

async function copyTo(file: string, place: string) {
  try {
    await copyFile(file, place);
  } catch (error) {
    await rm(place, { force: true }).catch(() => {});
    throw error;
  }
  await rm(file);
}
