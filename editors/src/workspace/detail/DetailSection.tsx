/*
 * Wraps one view of the detail panel and reports a press or a focus inside it to the shell store,
 * which in turn marks the section as the focused one.
 */
import { shellStore } from "@corvane/page/appState";
import type { ReactNode } from "react";

interface DetailSectionProps {
  readonly view: "clip" | "device";
  /** One of two: the one with the focus has an outline. */
  readonly stacked: boolean;
  readonly children: ReactNode;
}

export function DetailSection({ view, stacked, children }: DetailSectionProps) {
  const isFocused = shellStore.use.detailPanelFocusView() === view;
  // Called in the capture phase, so a child that stops the event can't keep it from here.
  const takeFocus = () => shellStore.getState().setDetailPanelFocusView(view);
  return (
    <section
      className={`detail-section ${stacked ? "stacked" : ""}`}
      data-detail-section={view}
      data-detail-section-focused={isFocused}
      onPointerDownCapture={takeFocus}
      onFocusCapture={takeFocus}
    >
      {children}
    </section>
  );
}
