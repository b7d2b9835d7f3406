import {
  normalizeRavoScript,
  reencodeLegacySixEightRavoscript,
  usesLegacySixEightEncoding,
} from "@corvane/midi-shared";
import { getAppView } from "../../../appState/appView.ts";
import { pageLogger } from "../../../log/pageLogger.ts";
import { getProjectTimeSignature } from "../../read/notes/viewMeter.ts";
import { submitClipScriptUpdates } from "../commands/clipCommands.ts";
import { onProjectAdoption } from "./adoptionSummary.ts";

/** Rewrites clips from the time when a bar of 6/8 had six beats, as soon as such a clip arrives. */
export function startLegacySixEightMigration(): () => void {
  return onProjectAdoption(({ projectId, source, upsertedClipIds }) => {
    if (source === "intent" || upsertedClipIds.length === 0) return;
    // The rewritten clips arrive by the same way: this adoption has to be over first.
    queueMicrotask(() => {
      migrateClips(projectId, upsertedClipIds).catch((error) =>
        pageLogger.error("[projectClient] legacy 6/8 clip migration failed", error),
      );
    });
  });
}

async function migrateClips(projectId: string, clipIds: readonly string[]): Promise<void> {
  const view = getAppView();
  if (view.projectId !== projectId) return;
  const timeSignature = getProjectTimeSignature(view, projectId);
  const updates = clipIds.flatMap((clipId) => {
    const clip = view.entities.clips.get(clipId);
    if (!clip) return [];
    const ravoscript = withoutLegacySixEight(clip.ravoscript, timeSignature);
    return ravoscript === clip.ravoscript ? [] : [{ clipId, ravoscript, expectedVersion: clip.version }];
  });
  const outcome = await submitClipScriptUpdates(projectId, updates);
  if (outcome && outcome.status !== "accepted") {
    pageLogger.warn("[projectClient] legacy 6/8 clip migration was not saved", outcome.status);
  }
}

/** The same notes as they are written today. */
export function withoutLegacySixEight(ravoscript: string, timeSignature: string): string {
  if (timeSignature !== "6/8" || !usesLegacySixEightEncoding(ravoscript)) return ravoscript;
  return normalizeRavoScript(reencodeLegacySixEightRavoscript(ravoscript), timeSignature);
}
