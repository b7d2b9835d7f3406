/*
 * Gives a component the open project's piano roll layout together with the functions that change
 * it. The project id from the session store picks that project's entry in the layout store, and
 * defaults fill in the fields that the entry lacks. A setter writes to the store under the same
 * id, and the changed entry comes back through the subscription as new values. The hook keeps no
 * state of its own, so components that use it share one layout.
 */
import {
  PIANO_ROLL_LAYOUT_DEFAULTS,
  type PianoRollTarget,
  type PianoRollViewport,
  pianoRollViewportFor,
  type VelocityLaneStyle,
} from "@corvane/api-contracts";
import { sessionStore } from "@corvane/page/session";
import { useMemo } from "react";
import { pianoRollLayoutStore } from "./pianoRollLayoutSlice.ts";

/** How the open project's piano roll is laid out. Without a project, the setters do nothing. */
export function usePianoRollLayout() {
  const projectId = sessionStore.use.projectId();
  const held = pianoRollLayoutStore((state) => state.pianoRollLayoutByProject.get(projectId));
  // Depends on the project alone, so the setters keep their identity while the layout changes.
  const setters = useMemo(() => settersFor(projectId), [projectId]);
  return useMemo(() => {
    const layout = { ...PIANO_ROLL_LAYOUT_DEFAULTS, ...held };
    return {
      projectId,
      viewportsAuthoritative: held?.viewportsAuthoritative ?? false,
      inspectorVisible: layout.pianoRollInspectorVisible,
      velocityLaneHeight: layout.pianoRollVelocityLaneHeight,
      previousVelocityLaneHeight: layout.pianoRollVelocityLanePreviousHeight,
      velocityLaneStyle: layout.pianoRollVelocityLaneStyle,
      scaleHighlightingEnabled: layout.pianoRollScaleHighlightingEnabled,
      ghostNotesEnabled: layout.pianoRollGhostNotesEnabled,
      foldEnabled: layout.pianoRollFoldEnabled,
      audioClipInspectorVisible: layout.audioClipInspectorVisible,
      // Closes over this layout: a copy kept from an earlier render goes on answering with the
      // viewports of that time.
      lookupViewport: (target: PianoRollTarget): PianoRollViewport | undefined => pianoRollViewportFor(layout, target),
      ...setters,
    };
  }, [projectId, held, setters]);
}

function settersFor(projectId: string) {
  // The state is fetched at each call, so a setter held for long still acts on the current store.
  const layout = () => pianoRollLayoutStore.getState();
  return {
    setInspectorVisible: (visible: boolean) => layout().setPianoRollLayoutInspectorVisible(projectId, visible),
    setVelocityLaneHeight: (height: number) => layout().setPianoRollLayoutVelocityLaneHeight(projectId, height),
    setVelocityLaneStyle: (style: VelocityLaneStyle) => layout().setPianoRollLayoutVelocityLaneStyle(projectId, style),
    setScaleHighlightingEnabled: (enabled: boolean) =>
      layout().setPianoRollLayoutScaleHighlightingEnabled(projectId, enabled),
    setGhostNotesEnabled: (enabled: boolean) => layout().setPianoRollLayoutGhostNotesEnabled(projectId, enabled),
    setFoldEnabled: (enabled: boolean) => layout().setPianoRollLayoutFoldEnabled(projectId, enabled),
    setAudioClipInspectorVisible: (visible: boolean) =>
      layout().setPianoRollLayoutAudioClipInspectorVisible(projectId, visible),
    setViewport: (target: PianoRollTarget, viewport: PianoRollViewport) =>
      layout().setPianoRollLayoutViewport(projectId, target, viewport),
  };
}
