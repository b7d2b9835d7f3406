/*
 * Lets the sidebar be resized with the pointer or the arrow keys. Both go through resize, which
 * clamps the width and stores it; the result comes back as the width prop, so only isDragging is
 * kept here.
 */
import { shellStore } from "@corvane/page/appState";
import { ResizeSeparator, useGesture } from "@corvane/page/ui";
import { useState } from "react";
import { clampSidebarWidth, MAX_SIDEBAR_WIDTH, MIN_SIDEBAR_WIDTH } from "./sidebarWidth.ts";

/**
 * Pixels for each key press; other keys do nothing. From 212, ArrowRight gives 220, and from 318
 * it stops at 320.
 */
const KEY_STEPS: Readonly<Record<string, number>> = { ArrowLeft: -8, ArrowRight: 8 };

export function SidebarSeparator({ width }: { width: number }) {
  const [isDragging, setDragging] = useState(false);
  const resize = (to: number) => shellStore.getState().setPanelSize("sidebarWidth", clampSidebarWidth(to));
  const onPointerDown = useGesture(({ button }) => {
    if (button !== 0) return undefined;
    setDragging(true);
    return {
      // The pointer's x is taken as the width itself, which holds as long as the sidebar begins at
      // the left edge of the window.
      move: ({ clientX }) => resize(clientX),
      end: () => setDragging(false),
      cancel() {
        // This width is still the one from the press: the closure was made then, and the moves
        // since have only reached later renders.
        resize(width);
        setDragging(false);
      },
    };
  });
  return (
    <ResizeSeparator
      label="Resize sidebar"
      orientation="vertical"
      hairline="none"
      isDragging={isDragging}
      value={{ now: width, min: MIN_SIDEBAR_WIDTH, max: MAX_SIDEBAR_WIDTH }}
      onPointerDown={(event) => {
        event.preventDefault();
        onPointerDown(event);
      }}
      onKeyDown={({ key }) => key in KEY_STEPS && resize(width + KEY_STEPS[key]!)}
    />
  );
}
