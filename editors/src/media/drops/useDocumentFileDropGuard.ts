import { postHistoryNotice } from "@corvane/page/project/core";
import { sessionStore } from "@corvane/page/session";
import { useEffect } from "react";
import { endBrowserFileDrag } from "./browserFileDrag.ts";
import { homelessFilesMessage, isImportDrag, readDroppedImportFiles } from "./draggedFiles.ts";

/**
 * A file that is dropped where nothing takes it must not open in the studio's place. While no project is open, nothing in
 * the window takes it, and the user hears what to do.
 */
export function useDocumentFileDropGuard(): void {
  useEffect(() => {
    const refuse = (event: DragEvent) => {
      if (event.defaultPrevented || !event.dataTransfer || !isImportDrag(event.dataTransfer)) return;
      event.preventDefault();
      const isHomeless = sessionStore.getState().projectId === "";
      // A drag that is refused ends without a drop.
      if (event.type === "dragover") {
        event.dataTransfer.dropEffect = isHomeless ? "copy" : "none";
        return;
      }
      endBrowserFileDrag();
      if (isHomeless) tellOfHomeless(event.dataTransfer);
      // So come files whose place has gone while they were handed over.
      else if (event.target === document) tellOfLostPlace(event.dataTransfer);
    };
    document.addEventListener("dragover", refuse);
    document.addEventListener("drop", refuse);
    return () => {
      document.removeEventListener("dragover", refuse);
      document.removeEventListener("drop", refuse);
    };
  }, []);
}

function tellOfHomeless({ files }: DataTransfer) {
  const message = homelessFilesMessage(Array.from(files, ({ name }) => name));
  if (message) postHistoryNotice({ type: "info", message });
}

function tellOfLostPlace(dropped: DataTransfer) {
  const { sources, skipped } = readDroppedImportFiles(dropped, ({ name }) => name);
  const [first, ...more] = [...sources.map(({ name }) => name), ...skipped];
  if (first === undefined) return;
  const [subject, them] = more.length > 0 ? [`${more.length + 1} files weren't`, "them"] : [`“${first}” wasn't`, "it"];
  const message = `${subject} imported: the place where you dropped ${them} has gone meanwhile. Drop ${them} once more.`;
  postHistoryNotice({ type: "info", message });
}
