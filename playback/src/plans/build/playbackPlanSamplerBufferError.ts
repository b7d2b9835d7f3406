/**
 * Tells why a sampler can't play a note, as fields for code and as one sentence for people. The
 * constructor has describe put the reason into words, and samplerBufferFailureOf goes the other
 * way, reading a reason out of another error's message. The list serves both as the type's source
 * and as what is searched at run time, so a reason added here also needs its case in describe.
 */
const REASONS = [
  "sampler_node_missing",
  "instrument_not_loaded",
  "no_sample_layer",
  "buffer_not_registered",
  "user_sample_unavailable",
] as const;

type SamplerBufferFailure = (typeof REASONS)[number];

/** A track's sampler can't play a note yet. */
export class PlaybackPlanSamplerBufferError extends Error {
  override readonly name = "PlaybackPlanSamplerBufferError";
  readonly trackId: string;
  readonly note: { readonly pitch: number };
  readonly reason: SamplerBufferFailure;
  readonly instrumentId?: string;
  /** The user's own sample, when that is what is missing. */
  readonly assetId?: string;

  constructor(
    trackId: string,
    note: { readonly pitch: number },
    reason: SamplerBufferFailure,
    instrumentId?: string,
    assetId?: string,
  ) {
    // For track "t1", reason "no_sample_layer", instrument "piano" and pitch 60 it reads: Playback
    // plan track "t1" sampler (piano) has no sample layer for pitch 60.
    super(`Playback plan track "${trackId}" ${describe(reason, instrumentId, assetId)} for pitch ${note.pitch}`);
    this.trackId = trackId;
    this.note = note;
    this.reason = reason;
    this.instrumentId = instrumentId;
    this.assetId = assetId;
  }
}

function describe(reason: SamplerBufferFailure, instrumentId?: string, assetId?: string): string {
  const sampler = instrumentId ? `sampler (${instrumentId})` : "sampler";
  switch (reason) {
    case "sampler_node_missing":
      return "has no loaded sampler instrument";
    case "instrument_not_loaded":
      return `${sampler} is not loaded`;
    case "no_sample_layer":
      return `${sampler} has no sample layer`;
    case "buffer_not_registered":
      return `${sampler} buffer is not registered`;
    case "user_sample_unavailable":
      return `${assetId ? `user sample ${assetId}` : "user sample"} is not available`;
  }
}

/** Samplers fail with "sampler_" and the reason. */
export function samplerBufferFailureOf(error: unknown): SamplerBufferFailure {
  const message = error instanceof Error ? error.message : "";
  // The reason may stand anywhere in the message. If several do, the order of REASONS decides.
  return REASONS.find((reason) => message.includes(reason)) ?? "buffer_not_registered";
}
