/*
 * Lays out the bar in three parts: the caller's children with the tabs, the transport around the
 * composition controls, and the volume with the panel buttons. The bar is a header area, so a
 * right-click on it opens the menu whose section useHeaderMenu registers elsewhere.
 */
import { MasterVolumeControl } from "@corvane/editors/mixer";
import { TransportBar } from "@corvane/editors/transport";
import { shellStore } from "@corvane/page/appState";
import { useIsProjectRead } from "@corvane/page/project/read";
import type { ReactNode } from "react";
import { CompositionControls } from "../composition/CompositionControls.tsx";
import { useHeaderArea } from "./headerMenu.ts";
import { PanelButtons, RightPanelTabSwitch } from "./PanelButtons.tsx";
import "../chrome.css";

/** The top of the window: what is shown, the transport, and how loud and how wide. */
export function StudioWindowBar({ children }: { /** Stands before everything else. */ children?: ReactNode }) {
  // The tabs choose what the side panel shows, so they go when it is closed or falling notes are
  // on.
  const hasTabs = shellStore(({ viewMode, rightPanelOpen }) => viewMode !== "falling-notes" && rightPanelOpen);
  const isProjectRead = useIsProjectRead();
  // React leaves out an attribute that is undefined, so data-opening is there only until the
  // project is read.
  return (
    <header
      {...useHeaderArea()}
      className="window-bar"
      data-opening={isProjectRead ? undefined : ""}
      data-testid="studio-window-bar"
      data-studio-window-bar
      data-desktop-caption-inset
    >
      <div className="window-bar-zone">
        {children}
        {hasTabs && <RightPanelTabSwitch />}
      </div>
      <TransportBar>
        <CompositionControls />
      </TransportBar>
      <div className="window-bar-zone end">
        <MasterVolumeControl />
        <i className="window-bar-line" />
        <PanelButtons />
      </div>
    </header>
  );
}
