/** Begins every console line about the audio host. */
export const LOG_TAG = "[audio-sidecar]";
