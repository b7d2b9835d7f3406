/*
 * Renders the region below the arrangement and keeps the state that its header and its body share:
 * the edit mode for audio clips and the data of the piano roll's toolbar. The clip section hands
 * the toolbar data up through a setter, and the header gets it back as a prop. Which sections
 * stand in the body follows from three flags of the shell store, with the mixer going before the
 * other two. Around all of it, one handler remembers whether the focus was inside, and another
 * tells the shell store that the keys now mean the notes.
 */
import "../workspace.css";
import { selectionStore, shellStore } from "@corvane/page/appState";
import { takesKeys } from "@corvane/page/keyboard";
import { useTrack } from "@corvane/page/project/read";
import { type FocusEvent, memo, type SyntheticEvent, useEffect, useLayoutEffect, useRef, useState } from "react";
import type { AudioEditMode } from "../../arrangement/index.ts";
import { DeviceView } from "../../effects/index.ts";
import { MixSection } from "../../mixer/index.ts";
import type { PianoRollToolbarData } from "../../pianoRoll/index.ts";
import { DEVICE_SECTION_HEIGHT } from "../editorsLayout.ts";
import { DetailClipSection } from "./DetailClipSection.tsx";
import { DetailHeader } from "./DetailHeader.tsx";
import { DetailSection } from "./DetailSection.tsx";
import { goOnAt } from "./goOnAt.ts";
import { usePeakNormalize } from "./usePeakNormalize.ts";

export interface DetailPanelProps {
  /** Of the whole project; the piano roll undoes its own notes. */
  readonly onUndo: () => unknown;
  readonly onRedo: () => unknown;
}

/** Every change of the notes reaches the toolbar; the devices don't care. */
const Devices = memo(DeviceView);

/** Below the arrangement: the selected clip, the track's devices, both, or the mixer. */
export function DetailPanel({ onUndo, onRedo }: DetailPanelProps) {
  const { use: shell } = shellStore;
  // Destructured by position, so the order of the calls has to match the order of the names.
  const [hasClip, hasDevices, hasMix] = [shell.clipViewVisible(), shell.deviceViewVisible(), shell.mixViewVisible()];
  const track = useTrack(selectionStore.use.trackId());
  const activeClipId = selectionStore.use.activeClipId();
  const [audioEditMode, setAudioEditMode] = useState<AudioEditMode>("trim");
  // The panel stays mounted while clips change, so without this the mode chosen for one clip would
  // go on for the next.
  useEffect(() => setAudioEditMode("trim"), [activeClipId]);
  const [toolbarData, setToolbarData] = useState<PianoRollToolbarData | null>(null);
  const normalize = usePeakNormalize(activeClipId);

  // With both flags set but no track, the body falls back to the clip section alone. With neither
  // flag set it shows the clip section too.
  const isStacked = hasClip && hasDevices && track !== undefined;
  const clip = (
    <DetailSection view="clip" stacked={isStacked}>
      <DetailClipSection audioEditMode={audioEditMode} normalize={normalize} onToolbarDataChange={setToolbarData} />
    </DetailSection>
  );
  const devices = (
    <div
      className="detail-devices"
      style={{ height: DEVICE_SECTION_HEIGHT }}
      data-tools=""
      data-beside-clips="A device was clicked last, and no clip or notes. Click those first. An effect is removed with the × beside its name."
    >
      <DetailSection view="device" stacked={isStacked}>
        <Devices />
      </DetailSection>
    </div>
  );
  // Joined to one string, such as "true,false,false", because the effect compares by value: a new
  // array at each render would run it each time.
  const focusKeeping = useFocusWithin([hasClip, hasDevices, hasMix].join());
  return (
    <section
      {...focusKeeping}
      className="detail-panel"
      aria-label="Detail Panel"
      data-own-focus=""
      onPointerDownCapture={(event) => event.button === 0 && takeKeyboardCommands(event)}
      onFocusCapture={takeKeyboardCommands}
    >
      <DetailHeader
        onUndo={onUndo}
        onRedo={onRedo}
        audioEditMode={audioEditMode}
        toolbarData={toolbarData}
        onAudioEditModeChange={setAudioEditMode}
      />
      <div className="detail-body">
        {hasMix ? (
          <section className="detail-section" data-detail-section="mix" data-tools="">
            <MixSection />
          </section>
        ) : (
          <>
            {(hasClip || !hasDevices) && clip}
            {hasDevices && (isStacked || !hasClip) && devices}
          </>
        )}
      </div>
    </section>
  );
}

/** What had the focus may go with its view, as a strip of the mixer that opens the devices: then the next view has it. */
function useFocusWithin(view: string) {
  const panel = useRef<HTMLElement>(null);
  // A ref, since a change of it needs no render, and the effect must read the latest value.
  const hasFocus = useRef(false);
  // Runs once the old view has left the page and before the new one is painted. The body as active
  // element means that nothing else has taken the focus. Stacked, the first section found is the
  // clip's.
  useLayoutEffect(() => {
    const section = panel.current?.querySelector<HTMLElement>("[data-detail-section]");
    if (section && hasFocus.current && document.activeElement === document.body) goOnAt(section);
  }, [view]);
  return {
    ref: panel,
    onFocus() {
      hasFocus.current = true;
    },
    // React lets blur bubble, so moves between two controls of the panel arrive here too. Their
    // related target lies inside, and the flag stays true.
    onBlur({ currentTarget, relatedTarget }: FocusEvent) {
      hasFocus.current = relatedTarget instanceof Node && currentTarget.contains(relatedTarget);
    },
  };
}

/** Neither the devices nor the mixer have anything that the keys could act on: there they go on to mean what is chosen. */
const WITHOUT_CHOICE = ".detail-devices, [data-detail-section=mix]";

function takeKeyboardCommands(event: SyntheticEvent): void {
  // A press on the devices or the mixer leaves the shell's target as it was.
  if (!takesKeys(event) || (event.target as Element).closest(WITHOUT_CHOICE)) return;
  const { setWorkspaceFocusTarget, setSelectedContextArea } = shellStore.getState();
  setWorkspaceFocusTarget("piano-roll");
  setSelectedContextArea("piano-roll");
}
