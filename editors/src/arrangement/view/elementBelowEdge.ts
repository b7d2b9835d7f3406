/** A row's edges lie over what can be clicked there. Between two clips there is a little room, which belongs to them. */
const ROOM_PX = 2;
const EDGES = ".row-resize, .row-resize-above";

/** What somebody means who presses an edge and doesn't pull it. */
export function elementBelowEdge({ clientX, clientY }: { readonly clientX: number; readonly clientY: number }) {
  const at = (y: number) => document.elementsFromPoint(clientX, y).find((each) => !each.matches(EDGES)) ?? null;
  const below = at(clientY);
  const row = below?.closest(".arrangement-row");
  const nearby = [below, at(clientY - ROOM_PX), at(clientY + ROOM_PX)];
  return nearby.find((each) => each?.closest(".arrangement-clip")?.closest(".arrangement-row") === row) ?? below;
}
