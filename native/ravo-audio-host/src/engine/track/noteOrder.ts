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

interface SoundingNote {
  readonly isReleased: boolean;
  readonly order: number;
  readonly owner: { readonly isUnheard: boolean } | null;
}

/**
 * Whether voice stealing ends a note rather than another one: those of muted tracks go first, which nobody misses, then
 * those that have been released, and then the oldest.
 */
export function goesBefore(note: SoundingNote, other: SoundingNote): boolean {
  const isUnheard = note.owner?.isUnheard === true;
  if (isUnheard !== (other.owner?.isUnheard === true)) return isUnheard;
  if (note.isReleased !== other.isReleased) return note.isReleased;
  return note.order < other.order;
}
