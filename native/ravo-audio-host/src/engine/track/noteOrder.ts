/** More notes than can begin in one block. */
const NOTES_IN_A_ROW = 2 ** 20;

/**
 * Numbers notes by when they begin, which isn't the order in which they are made: each track is rendered for several
 * blocks before the next one.
 */
export class NoteOrder {
  #block = 0;
  #count = 0;

  /** To be called before the first track is rendered. */
  begin(): void {
    this.#count = 0;
  }

  enterBlock(block: number): void {
    this.#block = block;
  }

  next(): number {
    return this.#block * NOTES_IN_A_ROW + ++this.#count;
  }
}

/** Whether so many notes find a voice without voice stealing. */
export function hasRoomFor(
  count: number,
  limit: number,
  voices: readonly { readonly isOver: boolean; readonly isCut: boolean }[],
): boolean {
  let sounding = 0;
  let free = 0;
  for (const { isOver, isCut } of voices) {
    if (isOver) free++;
    else if (!isCut) sounding++;
  }
  return sounding + count <= limit && count <= free;
}
