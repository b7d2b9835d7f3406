/*
 * Lists the attachments found in a message's parts as chips. The known entries give asset ids, for
 * which `useAttachmentAvailability` finds out whether the files are on this device. That answer
 * and the current model's abilities then set the tone, the detail and the headphones mark. An
 * unknown entry gets a chip with its name alone.
 */
import { chatAttachmentListEntries } from "@corvane/agent-contracts";
import type { ChatMessagePart } from "../../../session/chatMessage.ts";
import { AttachmentChip } from "./AttachmentChip.tsx";
import { attachmentDetailText } from "./attachmentTexts.ts";
import { useAttachmentAvailability } from "./useAttachmentAvailability.ts";
import { useCurrentModelCanListen } from "./useCurrentModelCanListen.ts";

interface MessageAttachmentsProps {
  readonly parts: readonly ChatMessagePart[];
  readonly projectId: string | null;
}

/** The files that went with a message. */
export function MessageAttachments({ parts, projectId }: MessageAttachmentsProps) {
  const entries = chatAttachmentListEntries({ parts });
  // An empty array adds nothing in `flatMap`, so unknown entries leave no gap in the ids.
  const assetIds = entries.flatMap((entry) => (entry.known ? entry.data.assetId : []));
  const availability = useAttachmentAvailability(projectId, assetIds);
  const modelCanListen = useCurrentModelCanListen();
  // Stands after the hooks, because React needs the same hooks to run in each render, even for a
  // message without attachments.
  if (entries.length === 0) return null;
  return (
    <div className="message-attachments" data-testid="message-attachments">
      {entries.map((entry) => {
        const shared = { key: entry.key, testId: "message-attachment-chip" };
        if (!entry.known) {
          const { key, ...chip } = shared;
          return (
            <AttachmentChip
              key={key}
              {...chip}
              fileName={entry.fileName}
              icon="unknown"
              dataAttributes={{ "data-kind": "unknown" }}
            />
          );
        }
        // React wants a key to be written out, not spread along with the other props, so it is
        // split off first.
        const { key, ...chip } = shared;
        const { fileName, kind, assetId } = entry.data;
        // Only a clear "missing" counts. While the answer is still null, the file is shown as
        // present, so chips don't turn grey during loading.
        const isMissing = availability?.[assetId] === "missing";
        return (
          <AttachmentChip
            key={key}
            {...chip}
            fileName={fileName}
            icon={kind}
            tone={isMissing ? "muted" : "normal"}
            detail={isMissing ? "Missing on this device" : attachmentDetailText(entry.data)}
            canListen={kind === "audio" && !isMissing && modelCanListen}
            dataAttributes={{ "data-kind": kind, "data-availability": isMissing ? "missing" : "present" }}
          />
        );
      })}
    </div>
  );
}
