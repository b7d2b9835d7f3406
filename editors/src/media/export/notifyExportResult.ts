import type { PlatformAdapter } from "@corvane/page/session";
import type { ExportOutcome } from "./exportAudio.ts";
import { exportFileNotice } from "./exportFileNotice.ts";

/** Tells the user how an export went, in one notice. The text begins like "Mix exported to". */
export function notifyExportResult(notify: PlatformAdapter["notify"], outcome: ExportOutcome, prefix: string): void {
  if (outcome.status === "cancelled") return;
  if (outcome.status === "failure") {
    notify("error", outcome.message);
    return;
  }
  const { destination, files } = outcome.export;
  const { displayName, folderName } = destination;
  const text = `${prefix} ${displayName}${folderName ? ` in “${folderName}”` : ""}`;
  const notice = exportFileNotice(files);
  if (notice) notify(notice.type, `${text}. ${notice.detail}`);
  else notify("info", text);
}
