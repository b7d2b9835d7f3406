/** By the reason of a request, when the plan has to follow the change. Reasons that aren't here mean "now", too. */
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
