import { EFFECT_KIND_LABELS, isTrackEffectKind, isTrackEffectKindEnabled } from "@corvane/sound-catalog";

/** What an effect is called where its load is told. Kinds that users can't install have no name. */
export const effectKindLabel = (kind: string): string | undefined =>
  isTrackEffectKind(kind) && isTrackEffectKindEnabled(kind) ? EFFECT_KIND_LABELS[kind] : undefined;
