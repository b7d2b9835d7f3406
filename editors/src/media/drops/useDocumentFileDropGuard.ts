import { useEffect } from "react";
import { isImportDrag } from "./draggedFiles.ts";

/** A file that is dropped where nothing takes it must not open in the studio's place. */
export function useDocumentFileDropGuard(): void {
  useEffect(() => {
    const refuse = (event: DragEvent) => {
      if (event.defaultPrevented || !event.dataTransfer || !isImportDrag(event.dataTransfer)) return;
      event.preventDefault();
      if (event.type === "dragover") event.dataTransfer.dropEffect = "none";
    };
    document.addEventListener("dragover", refuse);
    document.addEventListener("drop", refuse);
    return () => {
      document.removeEventListener("dragover", refuse);
      document.removeEventListener("drop", refuse);
    };
  }, []);
}
