import type { AgentProjectSnapshot } from "@corvane/page/project/read";

export const TRACKS_SOLOED = "TRACKS_SOLOED";

/** The tracks that a mix holds alone. Empty without a solo. */
export const soloedTrackNames = ({ entities }: AgentProjectSnapshot): string =>
  [...entities.tracks.values()].flatMap(({ name, solo }) => (solo ? `“${name}”` : [])).join(", ");
