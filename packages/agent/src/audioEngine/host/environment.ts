// How the main process hands a new host what only this host may know. Lists of folders are joined as in PATH.

/** What the auth line of a socket or pipe connection must hold. */
export const RAVO_AUDIO_HOST_AUTH_TOKEN_ENV = "RAVO_AUDIO_HOST_AUTH_TOKEN";
/** Folders of sample files that may be registered. */
export const RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS_ENV = "RAVO_AUDIO_HOST_ALLOWED_SAMPLE_ROOTS";
/** Folders that renders, listening copies and recordings may be written to. */
export const RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS_ENV = "RAVO_AUDIO_HOST_ALLOWED_OFFLINE_OUTPUT_ROOTS";
export const RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS_ENV =
  "RAVO_AUDIO_HOST_ALLOWED_PLAYBACK_PLAN_INPUT_ROOTS";
