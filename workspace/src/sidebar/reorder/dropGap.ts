export interface Point {
  readonly x: number;
  readonly y: number;
}

interface DropTarget {
  readonly visibleIds: readonly string[];
  readonly draggedId: string;
  /** The project whose group lies under the pointer. */
  readonly overId: string | null;
  readonly pointer: Point | null;
  readonly list: Pick<DOMRect, "left" | "right" | "top" | "bottom">;
  /** Of the whole group: its header and, when it is open, its agents. */
  readonly group: { readonly top: number; readonly height: number } | null;
}

/** Where the project would land: gap 0 lies before the first group. Null when it would stay, since the drop is outside. */
export function resolveDropGap(target: DropTarget): number | null {
  const { visibleIds, draggedId, overId, pointer, list, group } = target;
  if (overId === null || !pointer || !isInside(pointer, list)) return null;
  const [from, over] = [visibleIds.indexOf(draggedId), visibleIds.indexOf(overId)];
  if (from < 0 || over < 0) return null;
  if (!group || !(group.height > 0)) return over > from ? over + 1 : over;
  return pointer.y < group.top + group.height / 2 ? over : over + 1;
}

const isInside = ({ x, y }: Point, { left, right, top, bottom }: DropTarget["list"]): boolean =>
  x >= left && x <= right && y >= top && y <= bottom;

/** The gaps on either side of the project leave it where it is. */
export function isRealMove(visibleIds: readonly string[], draggedId: string, gap: number | null): gap is number {
  const from = visibleIds.indexOf(draggedId);
  return gap !== null && from >= 0 && gap !== from && gap !== from + 1;
}
