import {
  PIANO_ROLL_LAYOUT_DEFAULTS,
  type PianoRollTarget,
  type PianoRollViewport,
  pianoRollViewportFor,
} from "@corvane/api-contracts";
import type { NoteValues } from "@corvane/page/project/read";
import { isFollowingPlayback, stopFollowingPlayback } from "../../../timeline/scroll/followingView.ts";
import { pianoRollLayoutStore } from "./pianoRollLayoutSlice.ts";
import {
  openingViewport,
  type RollScroll,
  scrollFromViewport,
  type ViewportContext,
  viewportFromScroll,
} from "./viewport.ts";

export const VIEWPORT_SAVE_DELAY_MS = 300;
/** Smaller differences, in beats or pixels, aren't worth a move. */
const SMALLEST_MOVE = 0.5;

/** What is looked at. A viewport is saved in the project that it belongs to, whichever is open by then. */
export interface ShownNotes extends PianoRollTarget {
  readonly projectId: string;
}

export interface ViewportKeeper {
  /** For whenever the target, the context or the notes have changed. Without a context nothing has been measured yet. */
  show(target: ShownNotes | null, context: ViewportContext | null, notes: readonly NoteValues[]): void;
  userScrolled(scroll: Partial<RollScroll>): void;
  /** The view has followed the playhead. */
  followed(scrollX: number): void;
  /**
   * The next clip that comes without a view of its own is about to be made by what is drawn here, and keeps this one. When
   * none comes, call what it answers.
   */
  keepForNewClip(): () => void;
  /** Brings the notes into the middle, as if the user had scrolled there. */
  focus(notes: readonly NoteValues[]): void;
  /** Saves what is waiting to be saved. For when the view goes, or playback stops. */
  flush(): void;
}

/** Brings back what the user last looked at in each clip and track, and remembers it. */
export function createViewportKeeper(scrollTo: (scroll: RollScroll) => void): ViewportKeeper {
  let scroll: RollScroll = { scrollX: 0, scrollY: 0 };
  let latest: PianoRollViewport | null = null;
  let shown: ShownNotes | null = null;
  let context: ViewportContext | null = null;
  let hasShown = false;
  let hasAppliedStored = false;
  let hasUserScrolled = false;
  let keepsView = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const layoutOfShown = () => pianoRollLayoutStore.getState().pianoRollLayoutByProject.get(shown?.projectId ?? "");
  const isAuthoritative = () => layoutOfShown()?.viewportsAuthoritative ?? false;
  const storedViewport = () =>
    shown ? pianoRollViewportFor({ ...PIANO_ROLL_LAYOUT_DEFAULTS, ...layoutOfShown() }, shown) : undefined;

  function save(): void {
    if (shown && latest) pianoRollLayoutStore.getState().setPianoRollLayoutViewport(shown.projectId, shown, latest);
  }

  function flush(): void {
    clearTimeout(timer);
    if (hasUserScrolled || isAuthoritative()) save();
  }

  function moveTo(next: RollScroll): void {
    if (next.scrollX === scroll.scrollX && next.scrollY === scroll.scrollY) return;
    scroll = next;
    scrollTo(next);
  }

  function apply(viewport: PianoRollViewport): void {
    const { scrollX, scrollY } = scrollFromViewport(viewport, context!);
    moveTo({ scrollX: isFollowingPlayback() ? scroll.scrollX : scrollX, scrollY });
    latest = { ...viewport, scrollXBeats: scroll.scrollX };
  }

  /** To a view of another size, zoom or fold. */
  function applyAgain(viewport: PianoRollViewport): void {
    const { scrollX, scrollY } = scrollFromViewport(viewport, context!);
    const movesX = !isFollowingPlayback() && Math.abs(scrollX - scroll.scrollX) > SMALLEST_MOVE;
    const movesY = Math.abs(scrollY - scroll.scrollY) > SMALLEST_MOVE;
    moveTo({ scrollX: movesX ? scrollX : scroll.scrollX, scrollY: movesY ? scrollY : scroll.scrollY });
  }

  return {
    show(target, nextContext, notes) {
      if (!nextContext) return;
      if (!hasShown || !isSameTarget(target, shown)) {
        if (hasShown) flush();
        [context, shown, hasShown, hasUserScrolled] = [nextContext, target, true, false];
        const stored = storedViewport();
        hasAppliedStored = stored !== undefined;
        apply(stored ?? (keepsView ? latest : null) ?? openingViewport(notes, nextContext));
        keepsView = false;
        if (!stored && isAuthoritative()) save();
        return;
      }
      context = nextContext;
      const stored = storedViewport();
      if (stored && !hasAppliedStored && !hasUserScrolled) {
        hasAppliedStored = true;
        apply(stored);
      } else if (latest) {
        applyAgain(latest);
      }
      if (!stored && !hasUserScrolled && isAuthoritative()) save();
    },

    userScrolled(next) {
      if (next.scrollX !== undefined) stopFollowingPlayback();
      scroll = { ...scroll, ...next };
      hasUserScrolled = true;
      if (context) latest = viewportFromScroll(scroll, context);
      clearTimeout(timer);
      timer = setTimeout(flush, VIEWPORT_SAVE_DELAY_MS);
    },

    followed(scrollX) {
      scroll = { ...scroll, scrollX };
      if (latest) latest = { ...latest, scrollXBeats: scrollX };
    },

    keepForNewClip() {
      keepsView = true;
      return () => {
        keepsView = false;
      };
    },

    focus(notes) {
      if (!context || notes.length === 0) return;
      apply(openingViewport(notes, context));
      hasUserScrolled = true;
      flush();
    },

    flush,
  };
}

const isSameTarget = (one: ShownNotes | null, other: ShownNotes | null): boolean =>
  one?.projectId === other?.projectId && one?.kind === other?.kind && one?.id === other?.id;
