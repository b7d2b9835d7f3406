import type { SoundRing } from "../live/soundRing.ts";

export type CardKind = "input" | "output";

/** A place that sound goes to or comes from. */
export interface CardInfo {
  /** Its name too: a person may see it while the device isn't there. */
  id: string;
  kind: CardKind;
}

export interface CardRequest {
  /** The system's own choice when absent. */
  id?: string;
  /** The card's own when absent. */
  sampleRate?: number;
  bufferFrames: number;
  /** Plays as ever, but nobody hears it. */
  isMuted?: boolean;
}

/** A card that plays what is in the ring. */
export interface OpenCard {
  /** As it really is, whatever was asked for. */
  readonly sampleRate: number;
  readonly channels: number;
  /** From taking the sound out of the ring until it is heard. */
  readonly latencySeconds: number;
  /** Also writes what comes in to another ring, in step with what goes out. */
  openInput(id: string | undefined, ring: SoundRing): Promise<OpenInput>;
  close(): Promise<void>;
}

export interface OpenInput {
  readonly channels: 1 | 2;
  /** From coming in until it is in the ring. */
  readonly latencySeconds: number;
  /** The ring's frame that was taken to be played when the first one came in. */
  readonly startFrame: number;
  close(): void;
}

/** All that is wanted of the sound cards of a machine. */
export interface SoundCards {
  list(): Promise<CardInfo[]>;
  /** Fails when there is no such card, or when it can't be opened. */
  open(request: CardRequest, ring: SoundRing): Promise<OpenCard>;
}
