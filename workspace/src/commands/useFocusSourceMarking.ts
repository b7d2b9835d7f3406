import { onKeyObserved } from "@corvane/page/keyboard";
import { useEffect } from "react";

const FOCUS_KEYS = ["Tab", "ArrowUp", "ArrowDown", "ArrowLeft", "ArrowRight", "Home", "End"];

/** Notes on the document whether the focus was last moved with the pointer or with keys. */
export function useFocusSourceMarking(): void {
  useEffect(() => {
    const { dataset } = document.documentElement;
    dataset.focusSource ??= "pointer";
    const onPointerDown = () => {
      dataset.focusSource = "pointer";
    };
    window.addEventListener("pointerdown", onPointerDown, { capture: true });
    const stopObserving = onKeyObserved(({ key }) => {
      if (FOCUS_KEYS.includes(key)) dataset.focusSource = "keyboard";
    });
    return () => {
      window.removeEventListener("pointerdown", onPointerDown, { capture: true });
      stopObserving();
    };
  }, []);
}
