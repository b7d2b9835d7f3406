import type { TrackEffectKind, TrackEffectParams } from "@corvane/sound-catalog";

/** The shared return buses of the time effects. */
export const EFFECT_BUS_IDS = { reverb: 0, chorus: 1, delay: 2 } as const;

interface Slot<Kind extends TrackEffectKind> {
  kind: Kind;
  enabled: boolean;
  /** How long a changed parameter takes to arrive. */
  rampMs: number;
}

/** A send is as loud as its `wet` says, whatever bus it goes to. */
interface BusSend<Kind extends keyof typeof EFFECT_BUS_IDS> {
  sendLevel: number;
  busId: (typeof EFFECT_BUS_IDS)[Kind];
}

/** What the engine puts into one effect slot, worked out from the track's effect parameters. */
export type EffectDescriptor =
  | (Slot<"filter"> & Omit<TrackEffectParams["filter"], "cutoffHz"> & { frequencyHz: number })
  | (Slot<"eq"> & TrackEffectParams["eq"])
  | (Slot<"compressor"> &
      Omit<TrackEffectParams["compressor"], "attackSeconds" | "releaseSeconds"> & {
        attackMs: number;
        releaseMs: number;
      })
  | (Slot<"distortion"> & TrackEffectParams["distortion"])
  /** Mode 1 is the output limiter's, which looks ahead and so delays the sound. */
  | (Slot<"limiter"> & TrackEffectParams["limiter"])
  | (Slot<"chorus"> & TrackEffectParams["chorus"] & BusSend<"chorus">)
  | (Slot<"delay"> & Omit<TrackEffectParams["delay"], "syncDivision"> & BusSend<"delay">)
  | (Slot<"reverb"> & TrackEffectParams["reverb"] & BusSend<"reverb">)
  | (Slot<"spectrum"> & TrackEffectParams["spectrum"]);
