/*
 * Answers a page's requests to import a picked sound file, to read the peaks of a sound and to let
 * go of an asset. Each handler first passes its untyped input through fieldsOf, so that a field is
 * either a text or absent, and answers ok: false when one it needs is absent. The repository and
 * the user data directory are fetched for each request, so nothing is kept here between calls.
 */
import { audioImportEdge, audioImportEvents, registerPlainEdge, sendPlainEvent } from "@corvane/agent";
import type { Desktop, PageRequest } from "@corvane/desktop";
import { isNonEmptyText, isRecord } from "@corvane/sound-catalog";
import { getLocalProjectRepository, getUserDataDirectory } from "../localProject/index.ts";
import { pickAndImportAudioForProject } from "./importAudioFile.ts";
import { answerMediaFailure } from "./mediaErrors.ts";
import { readPeakCacheEntry } from "./peakCache.ts";
import { regeneratePeakCacheForContentHash } from "./writeFilePeaks.ts";

interface AudioImportChannelsOptions {
  desktop: Pick<Desktop, "dialogs" | "requests">;
  assertTrustedSender: (request: PageRequest) => void;
}

export function registerAudioImportIpc({ desktop, assertTrustedSender }: AudioImportChannelsOptions): void {
  registerPlainEdge(
    desktop.requests,
    audioImportEdge,
    {
      async pickAndImport({ sender }, input) {
        const { projectId, assetId, defaultPath } = fieldsOf(input);
        if (!projectId) return { ok: false, error: "projectId is required" };
        const picked = await pickAndImportAudioForProject({
          dialogs: desktop.dialogs,
          repo: getLocalProjectRepository(),
          userDataPath: getUserDataDirectory(),
          projectId,
          assetId,
          defaultPath,
          // The page may have gone while the dialog was open, and sending to a destroyed one has
          // to be avoided. Without an assetId the event couldn't say what was picked, so none is
          // sent.
          onPicked() {
            if (assetId && sender && !sender.isDestroyed()) {
              sendPlainEvent(sender, audioImportEvents.picked, { assetId });
            }
          },
        });
        return { ok: true, ...picked };
      },
      async readPeakCache(_, input) {
        const { contentHash } = fieldsOf(input);
        if (!contentHash) return { ok: false, error: "contentHash is required" };
        const userDataPath = getUserDataDirectory();
        // The peaks are worked out again only when the cache has no entry for this hash.
        const entry =
          readPeakCacheEntry(userDataPath, contentHash) ??
          (await regeneratePeakCacheForContentHash({ repo: getLocalProjectRepository(), userDataPath, contentHash }));
        return { ok: true, entry };
      },
      scheduleUnreferencedAssetGc(_, input) {
        const { projectId, assetId } = fieldsOf(input);
        if (!projectId || !assetId) return { ok: false, error: "projectId and assetId are required" };
        // Nobody can want it back, as no clip ever had it. An import that found the disk full would else keep it full.
        const now = Date.now();
        return { ok: true, ...getLocalProjectRepository().scheduleUnreferencedAssetGc(projectId, assetId, now, 0) };
      },
    },
    { assertTrustedSender, answerFailure: answerMediaFailure },
  );
}

/** The texts of a request; one that is empty, or none, is left out. */
function fieldsOf(input: unknown): { readonly [field: string]: string | undefined } {
  // Values of other types go the same way as empty texts: { projectId: "p1", assetId: "",
  // defaultPath: 7 } becomes { projectId: "p1" }. Input that isn't a record gives an empty object,
  // so a handler can always destructure the result.
  return Object.fromEntries(
    Object.entries(isRecord(input) ? input : {}).filter((field): field is [string, string] => isNonEmptyText(field[1])),
  );
}
