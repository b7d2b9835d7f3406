import { useEffect, useEffectEvent } from "react";
import { endBrowserFileDrag, fileBrowserDragEnd } from "./browserFileDrag.ts";

/** Tells when a drag of files is over, wherever it ended. */
export function useFileDragEnd(onEnd: () => void): void {
  const end = useEffectEvent(onEnd);
  useEffect(() => {
    const stopListening = fileBrowserDragEnd.on(() => end());
    document.addEventListener("dragend", endBrowserFileDrag);
    return () => {
      stopListening();
      document.removeEventListener("dragend", endBrowserFileDrag);
    };
  }, []);
}
