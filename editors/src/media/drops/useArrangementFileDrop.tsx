import { barsToBeats, resolveMeter } from "@corvane/midi-shared";
import { detectKeyboardPlatform } from "@corvane/page/keyboard";
import { useEscapeKey } from "@corvane/page/ui";
import { type DragEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { createStore, type StoreApi, useStore } from "zustand";
import { holdView } from "../../timeline/scroll/followingView.ts";
import { createFileBrowserClient } from "../bridge/fileBrowserClient.ts";
import { type ArrangementDropPoint, type DropTrack, importTargetFromDropPoint } from "../import/importTargets.ts";
import type { ImportTarget } from "../import/planImportPlacements.ts";
import { useFileBrowserImport } from "../import/useFileBrowserImport.ts";
import { ArrangementDropOverlay } from "./ArrangementDropOverlay.tsx";
import { endBrowserFileDrag, takeFileDrop } from "./browserFileDrag.ts";
import {
  type DraggedFile,
  isImportDrag,
  readDroppedImportFiles,
  skippedFilesMessage,
  summarizeDraggedFiles,
} from "./draggedFiles.ts";
import { driverDropTargetMissing, useDriverDropListener } from "./driverDrops.ts";
import { pathForDroppedFile } from "./droppedFilePaths.ts";
import { type DropTrackMetrics, planDropPreview } from "./planDropPreview.ts";
import { useFileDragEnd } from "./useFileDragEnd.ts";

/** What is under the pointer; null while the lanes can't be measured. */
export type LocateDropPoint = (clientX: number, clientY: number) => ArrangementDropPoint | null;

/** The arrangement, as far as a drop has to know it. */
interface ArrangementDropView {
  /** In the order in which they are shown. */
  readonly tracks: readonly DropTrack[];
  readonly metrics: readonly DropTrackMetrics[];
  readonly locateDropPoint: LocateDropPoint;
  /** In beats. */
  readonly scrollX: number;
  readonly pixelsPerBeat: number;
  readonly timeSignature: string;
}

/** An element that has it belongs to the arrangement: a drag that moves onto it hasn't left. */
export const ARRANGEMENT_DROP_REGION_ATTRIBUTE = "data-arrangement-drop-region";

type DragHandler = (event: DragEvent<HTMLElement>) => void;

/** For the element that holds the lanes. */
export interface FileDropZoneProps {
  readonly [ARRANGEMENT_DROP_REGION_ATTRIBUTE]?: "";
  readonly onDragEnter?: DragHandler;
  readonly onDragOver?: DragHandler;
  readonly onDragLeave?: DragHandler;
  readonly onDrop?: DragHandler;
}

interface Aim {
  readonly clientX: number;
  readonly clientY: number;
  readonly target: ImportTarget;
}

interface DropHover {
  readonly point: ArrangementDropPoint;
  readonly stack: boolean;
  readonly files: readonly DraggedFile[];
}

/**
 * Takes files that are dropped on the arrangement. What the drag shows is kept beside the view, which isn't drawn anew
 * while the pointer moves.
 */
export function useArrangementFileDrop(view: ArrangementDropView): {
  readonly zoneProps: FileDropZoneProps;
  /** To be shown over the lanes. */
  readonly overlay: ReactNode;
} {
  const [client] = useState(() => createFileBrowserClient());
  const [hover] = useState(() => createStore<{ readonly at: DropHover | null }>(() => ({ at: null })));
  const { importSources, notify, dialog } = useFileBrowserImport(client);
  useDriverDropListener();
  useEffect(() => driverDropTargetMissing.on(() => notify("Driver drop target not found.")), [notify]);
  useFileDragEnd(() => hover.setState({ at: null }));
  useEffect(() => {
    window.addEventListener("blur", endBrowserFileDrag);
    return () => window.removeEventListener("blur", endBrowserFileDrag);
  }, []);

  /**
   * Where the pointer was last, and what lay there. A browser may hand the files over for seconds: the window can have lost
   * the focus meanwhile, and the view gone on.
   */
  const aimed = useRef<Aim | null>(null);
  const { tracks, locateDropPoint } = view;
  const showDrag: DragHandler = (event) => {
    const { dataTransfer, clientX, clientY } = event;
    if (!isImportDrag(dataTransfer)) return;
    event.preventDefault();
    dataTransfer.dropEffect = "copy";
    const point = locateDropPoint(clientX, clientY);
    aimed.current = point && { clientX, clientY, target: importTargetFromDropPoint(tracks, point) };
    const at = point && { point, stack: isStackModifier(event), files: summarizeDraggedFiles(dataTransfer) };
    if (!sameDropHover(hover.getState().at, at)) hover.setState({ at });
  };
  const importDropped: DragHandler = (event) => {
    const { dataTransfer, clientX, clientY } = event;
    if (!isImportDrag(dataTransfer)) return;
    event.preventDefault();
    const aim = aimed.current;
    const isAimed = aim?.clientX === clientX && aim.clientY === clientY;
    const point = isAimed ? null : locateDropPoint(clientX, clientY);
    const target = isAimed ? aim.target : point && importTargetFromDropPoint(tracks, point);
    takeFileDrop();
    if (!target) return;
    const { sources, skipped } = readDroppedImportFiles(dataTransfer, pathForDroppedFile);
    const message = skippedFilesMessage(skipped);
    if (message) notify(message);
    void importSources(sources, target, { stack: isStackModifier(event) });
  };
  const zoneProps: FileDropZoneProps = {
    [ARRANGEMENT_DROP_REGION_ATTRIBUTE]: "",
    onDragEnter: showDrag,
    onDragOver: showDrag,
    onDragLeave({ currentTarget, relatedTarget }) {
      const isInside =
        relatedTarget instanceof Element &&
        (currentTarget.contains(relatedTarget) || relatedTarget.closest(`[${ARRANGEMENT_DROP_REGION_ATTRIBUTE}]`));
      if (!isInside) hover.setState({ at: null });
    },
    onDrop: importDropped,
  };
  return {
    zoneProps: client ? zoneProps : {},
    overlay: (
      <>
        <HoveringDrop hover={hover} view={view} />
        {dialog}
      </>
    ),
  };
}

function HoveringDrop({
  hover,
  view,
}: {
  readonly hover: StoreApi<{ readonly at: DropHover | null }>;
  readonly view: ArrangementDropView;
}) {
  const at = useStore(hover, (state) => state.at);
  const isHovering = at !== null;
  useEffect(() => (isHovering ? holdView() : undefined), [isHovering]);
  useEscapeKey(endBrowserFileDrag, { when: at !== null });
  if (!at) return null;
  const { point, stack, files } = at;
  const { tracks, metrics, scrollX, pixelsPerBeat, timeSignature } = view;
  // How long the files are is known only after the import.
  const lengthBeats = barsToBeats(1, resolveMeter(timeSignature));
  const preview = planDropPreview({
    files: files.map((file) => ({ ...file, lengthBeats })),
    target: importTargetFromDropPoint(tracks, point),
    metrics,
    stack,
  });
  return (
    <ArrangementDropOverlay
      preview={preview}
      files={files}
      stack={stack}
      scrollX={scrollX}
      pixelsPerBeat={pixelsPerBeat}
    />
  );
}

const isStackModifier = ({ metaKey, ctrlKey }: Pick<MouseEvent, "metaKey" | "ctrlKey">): boolean =>
  detectKeyboardPlatform() === "mac" ? metaKey : ctrlKey;

/** A drag that is held still tells of itself many times a second. */
function sameDropHover(a: DropHover | null, b: DropHover | null): boolean {
  if (!a || !b) return a === b;
  return (
    a.point.trackIndex === b.point.trackIndex &&
    a.point.beat === b.point.beat &&
    a.stack === b.stack &&
    a.files.length === b.files.length &&
    a.files.every(({ kind, name }, index) => kind === b.files[index]!.kind && name === b.files[index]!.name)
  );
}
