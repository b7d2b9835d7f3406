/*
 * Puts the pointer on the centre of a page element, over a synchronous channel. The handler finds
 * the window of the asking page, reads the bounds as numbers, has the screen point worked out and
 * moves the pointer there. Problems it foresees are returned through failed, and a thrown error is
 * turned into the same kind of answer.
 */
import { cursorSyncEdge, registerPlainEdge } from "@corvane/agent";
import type { Desktop, PageRequest } from "@corvane/desktop";
import { errorMessage, isRecord } from "@corvane/sound-catalog";
import { resolveElementCenterScreenPoint } from "./elementCenter.ts";

type CursorSurroundings = Pick<Desktop, "requests" | "windows" | "displays">;

type CursorAnswer = { success: true } | { success: false; error: string };

/** When the drag of a knob ends, the pointer goes back to the knob. The page stands still until it is there. */
export function registerCursorIpc(
  desktop: CursorSurroundings,
  { assertTrustedSender }: { assertTrustedSender: (request: PageRequest) => void },
): void {
  // The synchronous registration is passed under the name handle, so the channel answers in the
  // same call.
  registerPlainEdge(
    { handle: desktop.requests.handleSync },
    cursorSyncEdge,
    { centerOnElement: (request, input) => handleCenterCursorOnElement(request, input, desktop) },
    {
      assertTrustedSender,
      openToAll: ["centerOnElement"],
      // The page is blocked until it hears back, so an exception has to end in an answer as well.
      answerFailure(error) {
        console.error("[cursor/centerOnElement] Failed to move cursor:", error);
        return failed(errorMessage(error));
      },
    },
  );
}

export function handleCenterCursorOnElement(
  { sender }: PageRequest,
  input: unknown,
  { windows, displays }: CursorSurroundings,
): CursorAnswer {
  // Matching on the sender makes the origin and zoom below those of the page that asked.
  const window = windows().find(({ page }) => page === sender);
  if (!window || window.isDestroyed()) return failed("Window not found");
  // Input that isn't a record becomes an empty one and fails the bounds check, instead of throwing
  // when its members are read.
  const values = isRecord(input) ? input : {};
  const [left, top, width, height] = [values.left, values.top, values.width, values.height].map(numberOf);
  // Compared with undefined because 0 is a valid edge or size.
  if (left === undefined || top === undefined || width === undefined || height === undefined) {
    return failed("Invalid element bounds");
  }
  // One coordinate without the other is no use: both are then dropped and the window's origin is
  // used.
  const [x, y] = [values.pointerX, values.pointerY].map(numberOf);
  const target = resolveElementCenterScreenPoint({
    element: { left, top, width, height },
    contentOrigin: window.contentBounds(),
    zoomFactor: window.page.zoom(),
    pointer: x === undefined || y === undefined ? null : { x, y },
    screenPointer: displays.pointer(),
  });
  return displays.movePointer(target) ? { success: true } : failed("Cursor warp unavailable on this platform");
}

const failed = (error: string): CursorAnswer => ({ success: false, error });

function numberOf(value: unknown): number | undefined {
  // Number(null) would be 0, a believable coordinate, so null is made NaN first. "40" gives 40,
  // while undefined gives NaN and is turned down.
  const number = value === null ? Number.NaN : Number(value);
  return Number.isFinite(number) ? number : undefined;
}
