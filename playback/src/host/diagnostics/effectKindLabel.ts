const LABELS = new Map([
  ["filter", "Filter"],
  ["eq", "EQ"],
  ["compressor", "Compressor"],
  ["limiter", "Limiter"],
  ["distortion", "Distortion"],
  ["delay", "Delay"],
  ["chorus", "Chorus"],
  ["reverb", "Reverb"],
]);

/** What an effect is called where its load is told. Kinds that users can't install have no name. */
export const effectKindLabel = (kind: string): string | undefined => LABELS.get(kind);
