// The arrangement's lanes over the editor of an audio clip, with a real project under them.
import { getAppView, selectionStore } from "@corvane/page/appState";
import { onKeyObserved } from "@corvane/page/keyboard";
import { applyClipUpdate, pasteClip, undoLastChange } from "@corvane/page/project/edit";
import { useAppViewSelector } from "@corvane/page/project/read";
import { mountTestPage } from "@corvane/page/testing/mount";
import { trackStyle } from "@corvane/page/theme";
import { useState } from "react";
import { drawnVoice } from "../../../pianoRoll/testing/song.ts";
import { editorsState } from "../../../testing/editorsState.ts";
import { AudioClipEditor, AudioClipEditorHeader, type AudioEditMode, useAudioClipEditorHeader } from "../../index.ts";
import { useMissingSoundsLookout } from "../../waveform/missingSounds.ts";
import { Lanes } from "./Lanes.tsx";

// In the studio, the shell listens to the keys from the start.
onKeyObserved(() => {});

/**
 * Neither the header nor the editor is told which clip to show. All that they are handed in common
 * is the edit mode, which is kept here so that a change in the header reaches the editor.
 */
function Editor() {
  const [editMode, setEditMode] = useState<AudioEditMode>("trim");
  // Null as long as no project is open. The lookout is a hook and has to run on each render, so it
  // gets a fallback instead of being skipped.
  const projectId = useAppViewSelector((view) => view.projectId);
  useMissingSoundsLookout(
    projectId ?? "",
    useAppViewSelector((view) => view.entities.clips),
  );
  const header = useAudioClipEditorHeader(undefined, undefined, editMode, setEditMode);
  return (
    <section
      data-testid="editor"
      style={{
        ...trackStyle(1),
        display: "flex",
        flex: 1,
        flexDirection: "column",
        minHeight: 0,
        background: "var(--agent-surface-chrome)",
      }}
    >
      <AudioClipEditorHeader {...header} />
      <div style={{ flex: 1, minHeight: 0 }}>
        <AudioClipEditor editMode={editMode} />
      </div>
    </section>
  );
}

// The shared state is spread first, so that the bridge, the probe and the view given here win over
// any of the same name in it.
mountTestPage({
  ...editorsState,
  bridge: drawnVoice,
  probe: {
    undo: () => undoLastChange(),
    // Null leaves no clip chosen.
    select: (clipId: string | null) => selectionStore.getState().switchClip(clipId),
    // Paste takes no clip of its own, so a test has to copy one first.
    copy: (clipId: string) => selectionStore.getState().copyClipToArrangementClipboard(clipId),
    paste: () => pasteClip(),
    // Reads the view at the moment of the call. After an edit a test has to ask again, as the
    // record it got before may be the old one.
    clip: (id: string) => getAppView().entities.clips.get(id),
    /** As the agent does it while a hand is on the clip. */
    update: applyClipUpdate,
  },
  view: (
    <main style={{ display: "flex", flexDirection: "column", height: "100%" }}>
      <Lanes />
      <Editor />
    </main>
  ),
});
