import { selectionStore } from "@corvane/page/appState";
import { useProjectTrackIds, useTrack } from "@corvane/page/project/read";
import { DetailEmptyTabState } from "@corvane/page/ui";
import { isAudioTrack } from "@corvane/project-ops";
import { memo } from "react";
import { AudioClipEditor, type AudioEditMode, type AudioNormalize } from "../../arrangement/index.ts";
import { PianoRoll, type PianoRollProps } from "../../pianoRoll/index.ts";

interface DetailClipSectionProps extends PianoRollProps {
  readonly audioEditMode: AudioEditMode;
  readonly normalize: AudioNormalize;
}

/** Every change of the notes reaches the toolbar, which must not make the piano roll render once more. */
const Notes = memo(PianoRoll);

/** The editor for what the selected track holds. */
export function DetailClipSection({ audioEditMode, normalize, onToolbarDataChange }: DetailClipSectionProps) {
  const track = useTrack(selectionStore.use.trackId());
  const hasTracks = useProjectTrackIds().length > 0;
  if (!track) return <DetailEmptyTabState kind="clip" hasTracks={hasTracks} />;
  if (isAudioTrack(track)) return <AudioClipEditor editMode={audioEditMode} normalize={normalize} />;
  return <Notes onToolbarDataChange={onToolbarDataChange} />;
}
