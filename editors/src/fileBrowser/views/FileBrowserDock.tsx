/*
 * Places the file browser beside the editors and lets the user set its width. The host fetches the
 * kept browser and renders nothing without one; the dock joins tree, import and preview, and hands
 * them to the panel. The width goes round through shellStore: the separator writes it, and the
 * dock reads it back and renders with it.
 */
import "./fileBrowser.css";
import { shellStore } from "@corvane/page/appState";
import { sessionStore } from "@corvane/page/session";
import { ResizeSeparator, useGesture } from "@corvane/page/ui";
import { type CSSProperties, useState } from "react";
import { type SampleTargets, useFileBrowserImport } from "../../media/index.ts";
import { useFilePreview } from "../preview/useFilePreview.ts";
import { type KeptFileBrowser, keepFileBrowser } from "../state/keptFileBrowser.ts";
import { useFileBrowserTree } from "../state/useFileBrowserTree.ts";
import { BROWSER_DOCK_WIDTHS, clampBrowserDockWidth, dockWidthForKey } from "./dockWidth.ts";
import { FileBrowserPanel } from "./FileBrowserPanel.tsx";

export interface FileBrowserDockHostProps {
  readonly sampleTargets: SampleTargets;
}

/**
 * The last child of a flex row, beside the editors. It takes its width from them as long as their own minimum allows, and
 * covers their right edge with the rest.
 */
export function FileBrowserDockHost({ sampleTargets }: FileBrowserDockHostProps) {
  // The function itself is passed, so React calls it on mount and not on every render.
  const [kept] = useState(keepFileBrowser);
  return kept && <FileBrowserDock kept={kept} sampleTargets={sampleTargets} />;
}

interface FileBrowserDockProps extends FileBrowserDockHostProps {
  readonly kept: KeptFileBrowser;
}

/** While it is closed, the tree keeps its state, and an import that runs can still ask its questions. */
function FileBrowserDock({ kept, sampleTargets }: FileBrowserDockProps) {
  const { client } = kept;
  const open = shellStore.use.fileBrowserOpen();
  const projectId = sessionStore.use.projectId();
  const browser = useFileBrowserTree(kept, open);
  const { activate, dialog } = useFileBrowserImport(client, sampleTargets);
  const preview = useFilePreview({ client, browser, open, projectId });
  // Clamped on reading as well as on writing, so a stored width outside the limits is not used as
  // it stands.
  const width = clampBrowserDockWidth(shellStore(({ panelSizes }) => panelSizes.fileBrowserWidth));
  return (
    <>
      {open && (
        <div className="file-browser-place" style={{ "--file-browser-width": `${width}px` } as CSSProperties}>
          <aside className="file-browser-dock" data-testid="file-browser-dock" data-width={width}>
            <DockSeparator width={width} />
            <FileBrowserPanel browser={browser} onActivate={activate} preview={preview} />
          </aside>
        </div>
      )}
      {dialog}
    </>
  );
}

const setDockWidth = (width: number) =>
  shellStore.getState().setPanelSize("fileBrowserWidth", clampBrowserDockWidth(width));

function DockSeparator({ width }: { readonly width: number }) {
  const [isDragging, setDragging] = useState(false);
  const beginResize = useGesture(({ button, clientX: startX }) => {
    // Only the primary button starts a resize; for others no gesture is returned.
    if (button !== 0) return undefined;
    setDragging(true);
    const finish = () => setDragging(false);
    return {
      // The separator is on the dock's left, so going left widens it: pressed at x = 1000 with a
      // width of 300, a move to 950 asks for 350. Width and startX are those of the press, so
      // moves do not add up.
      move: ({ clientX }) => setDockWidth(width + startX - clientX),
      end: finish,
      // A cancelled drag puts back the width from before the press.
      cancel() {
        finish();
        setDockWidth(width);
      },
    };
  });
  return (
    <ResizeSeparator
      label="Resize browser"
      orientation="vertical"
      isDragging={isDragging}
      hairline="none"
      value={{ now: width, ...BROWSER_DOCK_WIDTHS }}
      onPointerDown={(event) => {
        // Holding back the default can also keep the press from moving the focus, so the separator
        // takes it explicitly and is ready for the arrow keys.
        event.preventDefault();
        event.currentTarget.focus();
        beginResize(event);
      }}
      onKeyDown={(event) => {
        const next = dockWidthForKey(event.key, width);
        // Null means the key does not resize. It is then left alone for other handlers.
        if (next === null) return;
        event.preventDefault();
        event.stopPropagation();
        setDockWidth(next);
      }}
    />
  );
}
