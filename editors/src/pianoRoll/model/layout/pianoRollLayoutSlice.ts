import {
  clampDisplayedBars,
  clampNoteZoom,
  LAYOUT_ZOOM_TOLERANCE,
  normalizeVelocityLaneHeight,
  PIANO_ROLL_LAYOUT_DEFAULTS,
  type PianoRollLayout,
  type PianoRollTarget,
  type PianoRollViewport,
  pianoRollViewportsEqual,
  readPianoRollLayout,
  resolveVelocityLaneStyle,
  sanitizePianoRollViewport,
  type VelocityLaneStyle,
} from "@corvane/api-contracts";
import { compositionStore, onCompositionLayoutZoom } from "@corvane/page/appState";
import { sessionStore } from "@corvane/page/session";
import { defineStoreSlice } from "@corvane/page/store";
import { persistPianoRollLayout, readStoredPianoRollLayout } from "./storedProjectLayout.ts";

/** Every field but the viewports. */
export const PIANO_ROLL_LAYOUT_PERSISTED_KEYS = [
  "pianoRollInspectorVisible",
  "pianoRollVelocityLaneHeight",
  "pianoRollVelocityLanePreviousHeight",
  "pianoRollVelocityLaneStyle",
  "pianoRollScaleHighlightingEnabled",
  "pianoRollGhostNotesEnabled",
  "pianoRollFoldEnabled",
  "audioClipInspectorVisible",
  "pianoRollDisplayedBars",
  "pianoRollNoteZoom",
] as const satisfies readonly (keyof PianoRollLayout)[];

/** Of one project. What isn't there yet has its default. */
export type PianoRollLayoutState = Partial<PianoRollLayout> & {
  /** The stored layout has been read: from now on, changes are stored. */
  readonly persistable: boolean;
  /** It came from the project itself and not only from this device, so the viewports in it are all that there are. */
  readonly viewportsAuthoritative: boolean;
};

type ProjectId = string | null | undefined;
type LayoutZoom = Pick<PianoRollLayout, "pianoRollDisplayedBars" | "pianoRollNoteZoom">;

interface PianoRollLayoutSliceState {
  pianoRollLayoutByProject: ReadonlyMap<string, PianoRollLayoutState>;
  hydratePianoRollLayout(projectId: string, layout: unknown, options?: { viewportsAuthoritative?: boolean }): void;
  persistPianoRollLayoutIfReady(projectId: string): void;
  setPianoRollLayoutInspectorVisible(projectId: ProjectId, visible: boolean): void;
  setPianoRollLayoutVelocityLaneHeight(projectId: ProjectId, height: number): void;
  setPianoRollLayoutVelocityLaneStyle(projectId: ProjectId, style: VelocityLaneStyle): void;
  setPianoRollLayoutScaleHighlightingEnabled(projectId: ProjectId, enabled: boolean): void;
  setPianoRollLayoutGhostNotesEnabled(projectId: ProjectId, enabled: boolean): void;
  setPianoRollLayoutFoldEnabled(projectId: ProjectId, enabled: boolean): void;
  setPianoRollLayoutAudioClipInspectorVisible(projectId: ProjectId, visible: boolean): void;
  setPianoRollLayoutZoom(projectId: ProjectId, zoom: Partial<LayoutZoom>): void;
  setPianoRollLayoutViewport(projectId: ProjectId, target: PianoRollTarget, viewport: PianoRollViewport): void;
}

const NEW_LAYOUT: PianoRollLayoutState = { persistable: false, viewportsAuthoritative: false };

export const { slice: pianoRollLayoutSlice, store: pianoRollLayoutStore } = defineStoreSlice<PianoRollLayoutSliceState>(
  "pianoRollLayout",
  (set, get) => {
    const put = (projectId: string, layout: PianoRollLayoutState) =>
      set(({ pianoRollLayoutByProject }) => ({
        pianoRollLayoutByProject: new Map([...pianoRollLayoutByProject, [projectId, layout]]),
      }));

    /** Changes a project's layout and stores it; null when nothing changes. */
    function change(
      projectId: ProjectId,
      edit: (layout: PianoRollLayoutState) => Partial<PianoRollLayout> | null,
    ): void {
      if (!projectId) return;
      const layout = get().pianoRollLayoutByProject.get(projectId) ?? NEW_LAYOUT;
      const changes = edit(layout);
      if (!changes) return;
      put(projectId, { ...layout, ...changes });
      get().persistPianoRollLayoutIfReady(projectId);
    }

    const flagSetter =
      (key: FlagKey) =>
      (projectId: ProjectId, flag: boolean): void =>
        change(projectId, () => ({ [key]: Boolean(flag) }));

    return {
      pianoRollLayoutByProject: new Map(),

      hydratePianoRollLayout(projectId, layout, { viewportsAuthoritative = true } = {}) {
        const loaded = { ...readPianoRollLayout(layout), persistable: true, viewportsAuthoritative };
        const held = get().pianoRollLayoutByProject.get(projectId);
        const merged = held ? mergeHeldLayout(loaded, held) : loaded;
        put(projectId, merged);
        if (projectId !== sessionStore.getState().projectId) return;
        compositionStore.getState().setCompositionSettings({
          displayedBars: merged.pianoRollDisplayedBars,
          noteZoom: merged.pianoRollNoteZoom,
        });
      },

      persistPianoRollLayoutIfReady(projectId) {
        const layout = get().pianoRollLayoutByProject.get(projectId);
        if (!layout?.persistable) return;
        persistPianoRollLayout(projectId, readPianoRollLayout(layout), {
          persistViewports: layout.viewportsAuthoritative,
        });
      },

      setPianoRollLayoutInspectorVisible: flagSetter("pianoRollInspectorVisible"),
      setPianoRollLayoutScaleHighlightingEnabled: flagSetter("pianoRollScaleHighlightingEnabled"),
      setPianoRollLayoutGhostNotesEnabled: flagSetter("pianoRollGhostNotesEnabled"),
      setPianoRollLayoutFoldEnabled: flagSetter("pianoRollFoldEnabled"),
      setPianoRollLayoutAudioClipInspectorVisible: flagSetter("audioClipInspectorVisible"),

      setPianoRollLayoutVelocityLaneHeight: (projectId, wanted) =>
        change(projectId, () => {
          const height = normalizeVelocityLaneHeight(wanted);
          return {
            pianoRollVelocityLaneHeight: height,
            ...(height !== 0 && { pianoRollVelocityLanePreviousHeight: height }),
          };
        }),

      setPianoRollLayoutVelocityLaneStyle: (projectId, style) =>
        change(projectId, () => ({ pianoRollVelocityLaneStyle: resolveVelocityLaneStyle(style) })),

      setPianoRollLayoutZoom: (projectId, zoom) =>
        change(projectId, (layout) => {
          const next = {
            pianoRollDisplayedBars: clampDisplayedBars(zoom.pianoRollDisplayedBars),
            pianoRollNoteZoom: clampNoteZoom(zoom.pianoRollNoteZoom),
          };
          return isSameZoom(layout, next) ? null : next;
        }),

      setPianoRollLayoutViewport: (projectId, { kind, id }, wanted) =>
        change(projectId, (layout) => {
          if (!id) return null;
          const key = kind === "clip" ? "pianoRollViewportByClip" : "pianoRollViewportByTrack";
          const viewport = sanitizePianoRollViewport(wanted);
          if (pianoRollViewportsEqual(layout[key]?.[id], viewport)) return null;
          return { [key]: { ...layout[key], [id]: viewport } };
        }),
    };
  },
  {
    connect: () =>
      onCompositionLayoutZoom(({ projectId, zoom }) =>
        pianoRollLayoutStore.getState().setPianoRollLayoutZoom(projectId, zoom),
      ),
  },
);

type FlagKey = {
  [Key in keyof PianoRollLayout]: PianoRollLayout[Key] extends boolean ? Key : never;
}[keyof PianoRollLayout];

const isSameZoom = (held: Partial<LayoutZoom>, next: LayoutZoom): boolean =>
  (Object.keys(next) as (keyof LayoutZoom)[]).every(
    (key) => Math.abs((held[key] ?? Number.NaN) - next[key]) < LAYOUT_ZOOM_TOLERANCE,
  );

/** What the user has done since the page knows the project counts more than what was stored. */
function mergeHeldLayout(
  loaded: PianoRollLayout & PianoRollLayoutState,
  held: PianoRollLayoutState,
): PianoRollLayout & PianoRollLayoutState {
  const kept = PIANO_ROLL_LAYOUT_PERSISTED_KEYS.filter((key) => held[key] !== undefined);
  return {
    ...loaded,
    ...Object.fromEntries(kept.map((key) => [key, held[key]])),
    pianoRollViewportByClip: { ...loaded.pianoRollViewportByClip, ...held.pianoRollViewportByClip },
    pianoRollViewportByTrack: { ...loaded.pianoRollViewportByTrack, ...held.pianoRollViewportByTrack },
    viewportsAuthoritative: loaded.viewportsAuthoritative || held.viewportsAuthoritative,
  };
}

/** What happens to the layout when projects are opened and left. */
export const pianoRollLayoutLifecycle = {
  leave: (projectId: string): void => pianoRollLayoutStore.getState().persistPianoRollLayoutIfReady(projectId),
  open(projectId: string) {
    const { hydratePianoRollLayout, persistPianoRollLayoutIfReady } = pianoRollLayoutStore.getState();
    const stored = readStoredPianoRollLayout(projectId);
    if (stored) hydratePianoRollLayout(projectId, stored, { viewportsAuthoritative: false });
    return {
      /** The project is on this device only. */
      localFirst: (): void => hydratePianoRollLayout(projectId, stored ?? PIANO_ROLL_LAYOUT_DEFAULTS),
      /** The hosted service has answered with the project's layout. */
      loaded(layout: unknown): void {
        hydratePianoRollLayout(projectId, layout);
        persistPianoRollLayoutIfReady(projectId);
      },
    };
  },
};
