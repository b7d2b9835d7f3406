// What the engine is put together from. Everything here runs on the audio thread: after it has been made, a part
// allocates nothing, throws nothing and asks for no clock but the frames that it is given.

/** The engine's longest stretch. Parts may be asked for less, since a block is divided where something happens. */
export const BLOCK_FRAMES = 128;

/** Decoded sound. The channels are shared memory, so that every thread plays from the same copy. */
export interface SampleBuffer {
  readonly id: number;
  /** One or two, of equal length. */
  readonly channels: readonly Float32Array[];
  readonly sampleRate: number;
  readonly frameCount: number;
  readonly loopStartFrame?: number;
  readonly loopEndFrame?: number;
}

/** One sounding note, sample or region. */
export interface Voice {
  /** Adds its sound to both channels, from one frame up to another. False once nothing more will come. */
  render(left: Float32Array, right: Float32Array, from: number, to: number): boolean;
  /** The note ends: envelopes go on to their release. */
  release(): void;
  /** Ends it at once, within 5 ms and without a click. */
  cut(): void;
}

/** One effect in a slot of a track, a bus or the output; it changes the sound in place. */
export interface Effect<Descriptor> {
  /** Takes over new settings, gliding over the descriptor's `rampMs`; the first settings hold at once. */
  configure(descriptor: Descriptor): void;
  process(left: Float32Array, right: Float32Array, from: number, to: number): void;
  /** Forgets all sound that it still holds. */
  clear(): void;
  /** How much later the sound comes out than it went in. */
  readonly latencyFrames: number;
  /** True while silence at the input would still give sound at the output. */
  readonly isRinging: boolean;
}
