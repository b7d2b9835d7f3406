/*
 * Asks the attachments client which files are here and stores the answer together with the
 * question it belongs to. Each completed transfer in the same project asks again, until the
 * question changes or the component goes away.
 */
import type { ChatAttachmentAvailability } from "@corvane/agent";
import { pageLogger } from "@corvane/page/log";
import { subscribeAssetTransfers } from "@corvane/page/project/catalog";
import { useEffect, useState } from "react";
import { getChatAttachmentsClient } from "../../../state/chatAttachmentsClient.ts";

/** As many as the main process answers for at once. */
const MAX_ASSETS = 200;

/** Whether the files are on this device; null as long as nobody knows. */
export function useAttachmentAvailability(
  projectId: string | null,
  assetIds: readonly string[],
): ChatAttachmentAvailability | null {
  const [known, setKnown] = useState<{ readonly key: string; readonly answer: ChatAttachmentAvailability } | null>(
    null,
  );
  // A string compares by content, so a new array with the same ids doesn't start the effect again.
  // It is split at the spaces later, so an id must not contain one.
  const asked = assetIds.slice(0, MAX_ASSETS).join(" ");
  const key = `${projectId}:${asked}`;
  useEffect(() => {
    const client = getChatAttachmentsClient();
    if (!projectId || !asked || !client) return;
    let isCurrent = true;
    const ask = async () => {
      try {
        const answer = await client.availability(projectId, asked.split(" "));
        if (isCurrent) setKnown({ key, answer });
      } catch (error) {
        // After a failure, an earlier answer to the same question stays in place.
        pageLogger.error("[ChatAttachments] Failed to read attachment availability:", error);
      }
    };
    void ask();
    const stop = subscribeAssetTransfers({
      onComplete: (transfer) => void (transfer.projectId === projectId && ask()),
    });
    return () => {
      isCurrent = false;
      stop();
    };
  }, [projectId, asked, key]);
  // After a change of project or ids, the state still holds the old answer until a new one comes;
  // comparing the keys keeps it from being shown for the wrong files.
  return known?.key === key ? known.answer : null;
}
