import { createCurrentValue } from "../../store/currentValue.ts";

/**
 * Ends the recording and the playback, so that a restart loses nothing. Answers false when the take is still being
 * saved after the time that one can wait for it. Whoever knows both binds it.
 */
export const prepareForRestart = createCurrentValue<() => Promise<boolean>>();

export type RestartResult = { readonly restarted: true } | { readonly restarted: false; readonly reason: string };

export const RESTART_FAILED = "Could not restart to update.";
