/*
 * Draws minimize, maximize and close buttons and passes their clicks to the desktop bridge. The
 * page doesn't flip the middle button itself: its label and shape follow what the bridge reports.
 * Without a bridge the clicks do nothing.
 */
import { desktopBridge } from "@corvane/page/desktop";
import { useEffect, useState } from "react";

/** Where the system draws no frame, the page has the buttons of the window. */
export function WindowControls() {
  const [isMaximized, setMaximized] = useState(false);
  const bridge = desktopBridge();
  useEffect(() => desktopBridge()?.onMaximizedChange(setMaximized), []);
  // Maximized shows two overlapping outlines, otherwise one square of 9 by 9. The half coordinates
  // let a stroke of width 1 fill whole pixels.
  const square = isMaximized ? "M0.5 2.5h7v7h-7zM2.5 2.5v-2h7v7h-2" : "M0.5 0.5h9v9h-9z";
  return (
    <div className="window-controls" data-testid="desktop-window-controls">
      <Control label="Minimize" line="M0 5h10" onClick={() => bridge?.windowMinimize()} />
      <Control
        label={isMaximized ? "Restore" : "Maximize"}
        line={square}
        onClick={() => bridge?.windowToggleMaximize()}
      />
      <Control label="Close" line="M0 0l10 10M10 0L0 10" onClick={() => bridge?.windowClose()} />
    </div>
  );
}

const Control = ({ label, line, onClick }: { label: string; line: string; onClick: () => unknown }) => (
  <button type="button" aria-label={label} title={label} onClick={() => void onClick()}>
    <svg width="10" height="10" viewBox="0 0 10 10" fill="none" stroke="currentColor" aria-hidden="true">
      <path d={line} />
    </svg>
  </button>
);
