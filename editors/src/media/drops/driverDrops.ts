/*
 * Replays the drops of an automation driver as the drag events that the page's own handlers listen
 * for. All mounted users of the hook share one subscription, which leads through
 * `replayDriverDrop` to `dispatchDriverDrop`. The files it makes are empty, and their real paths
 * travel beside them in `driverDropPaths`. A drop that finds no element is logged and announced on
 * `driverDropTargetMissing`.
 */
import { classifyFileBrowserFileName, type DriverDrop, fileBrowserEvents, subscribeEdgeEvent } from "@corvane/agent";
import { detectKeyboardPlatform } from "@corvane/page/keyboard";
import { pageLogger } from "@corvane/page/log";
import { createEventChannel } from "@corvane/page/store";
import { useEffect } from "react";
import { getFileBrowserBridge } from "../bridge/fileBrowserClient.ts";
import { lastPathSegment } from "./browserFileDrag.ts";
import { driverDropPaths } from "./droppedFilePaths.ts";

export const driverDropTargetMissing = createEventChannel("driverDropTargetMissing");

/**
 * Counts the mounted effects that found a bridge. The first one subscribes and the last one to go
 * unsubscribes.
 */
let users = 0;
let unsubscribe: (() => void) | undefined;

/** Lets an automation driver drop files into the page. However many views ask for it, each drop happens once. */
export function useDriverDropListener(): void {
  useEffect(() => {
    const bridge = getFileBrowserBridge();
    // Leaves before counting and without a clean-up, so that `users` stays in balance.
    if (!bridge) return;
    if (users++ === 0) unsubscribe = subscribeEdgeEvent(bridge.on, fileBrowserEvents.driverDrop, replayDriverDrop);
    return () => {
      if (--users === 0) unsubscribe?.();
    };
  }, []);
}

function replayDriverDrop(drop: DriverDrop) {
  if (dispatchDriverDrop(drop, document)) return;
  pageLogger.warn("[DriverDrop] Driver drop target not found.");
  driverDropTargetMissing.emit();
}

/** Does to the page what a person's drag would do. False when there is nothing to drop on. */
export function dispatchDriverDrop({ paths, target, mod, hover }: DriverDrop, page: Document): boolean {
  // A point is taken as it is, in viewport coordinates, and a test id stands for the centre of its
  // element. The events go to whatever lies topmost there, which can be a child of that element.
  const point = target.kind === "point" ? target : centreOf(page.querySelector(byTestId(target.testid)));
  const element = point && page.elementFromPoint(point.x, point.y);
  if (!element) return false;

  const dataTransfer = new DataTransfer();
  for (const path of paths) {
    const name = lastPathSegment(path);
    const file = new File([], name, { type: driverDropFileMediaType(name) });
    // Must be set before the events go out: handlers run during `dispatchEvent` and may ask for
    // the path at once.
    driverDropPaths.set(file, path);
    dataTransfer.items.add(file);
  }
  const isMac = detectKeyboardPlatform() === "mac";
  // A hover ends without a drop or a leave, so that what the drag shows stays on the page.
  for (const type of hover ? ["dragenter", "dragover"] : ["dragenter", "dragover", "drop"]) {
    const event = new DragEvent(type, {
      bubbles: true,
      cancelable: true,
      composed: true,
      clientX: point.x,
      clientY: point.y,
      dataTransfer,
      metaKey: mod && isMac,
      ctrlKey: mod && !isMac,
    });
    element.dispatchEvent(event);
  }
  return true;
}

const byTestId = (testId: string) => `[data-testid="${CSS.escape(testId)}"]`;

function centreOf(element: Element | null) {
  if (!element) return null;
  const { left, top, width, height } = element.getBoundingClientRect();
  return { x: left + width / 2, y: top + height / 2 };
}

/**
 * `summarizeDraggedFiles` knows desktop files by this type alone while they move. An audio file
 * named `Kick.WAV` gets `audio/wav`; an unrecognised name gets no type and isn't counted there.
 */
function driverDropFileMediaType(name: string): string {
  const kind = classifyFileBrowserFileName(name);
  if (kind === "midi") return "audio/midi";
  return kind ? `audio/${name.slice(name.lastIndexOf(".") + 1).toLowerCase()}` : "";
}
