/*
 * Turns the outcome of a transport command into a notice for the user. A cancelled command stays
 * silent, an engine that is warming up or couldn't be prepared gets its own text, and any other
 * error is told as a stopped engine, with a button that reloads it.
 */
import type { PlatformAdapter } from "@corvane/page/session";
import { getPlaybackControls } from "@corvane/playback/host";
import type { TransportCommandResult } from "../commands/transportCommand.ts";

/** Whoever presses Play or Record looks at the song, not at the engine's state in the corner. */
export function tellWhyNothingPlays(
  { error, engineHealth }: TransportCommandResult,
  notify: PlatformAdapter["notify"],
): void {
  if (!error || error.code === "CANCELLED") return;
  if (error.code === "ENGINE_WARMING") {
    notify("info", "The audio engine is still starting. Try again in a moment.");
  } else if (error.code === "ENGINE_PREP_FAILED") {
    notify("warn", `The song can't be played. ${engineHealth?.detail ?? error.message}`);
  } else {
    tellEngineStopped(notify);
  }
}

export const tellEngineStopped = (notify: PlatformAdapter["notify"]): void =>
  notify("warn", "The song can't be played: the audio engine has stopped working.", {
    label: "Reload audio engine",
    run: () => void reloadEngine(notify),
  });

/**
 * Without playback controls the optional call gives undefined, which takes the same branch as a
 * failed recovery, so pressing the button always ends in a notice unless the recovery itself
 * throws.
 */
async function reloadEngine(notify: PlatformAdapter["notify"]): Promise<void> {
  if (await getPlaybackControls()?.debug.recoverAudioEngine()) notify("info", "The audio engine works again.");
  else notify("warn", "The audio engine couldn't be reloaded. Restart the studio; your work is saved.");
}
