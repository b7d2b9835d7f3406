import { desktopBridge } from "../../desktop/desktopBridge.ts";

/** After a drag, puts the system's pointer back on the control that it left. Only the desktop can do so. */
export function centerCursorOnControl(
  control: Element | null,
  release?: { readonly clientX: number; readonly clientY: number },
): void {
  if (!control) return;
  const { left, top, width, height } = control.getBoundingClientRect();
  desktopBridge()?.centerCursorOnElement?.({
    left,
    top,
    width,
    height,
    pointerX: release?.clientX,
    pointerY: release?.clientY,
  });
}
