/** When the plan has to follow a change of this kind. Others than these are followed now, too. */
export const PLAYBACK_AUDIO_REQUEST_TIMING: Readonly<Record<string, "now" | "next-play">> = {
  adoption: "now",
  automation: "now",
  "tempo-drag": "now",
  "preset-preview": "now",
  "instrument-assign": "now",
  "loop-replace-mute": "now",
  "effect-change": "now",
  "sampler-source": "next-play",
  "output-device": "next-play",
  "dev-scenario": "now",
};
