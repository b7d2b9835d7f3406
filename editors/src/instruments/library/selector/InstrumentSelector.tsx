/*
 * Draws the button that names a track's sound, and holds the state behind the browser and the
 * download question. A choice is shown at once as a pending id, goes out through the select
 * actions and is settled by their outcome; after that the id from the track's props counts again.
 * Changes of certain props are handled during render, before the children see them. The place in
 * the browser is kept here and so survives closing, while the browser itself is mounted only while
 * open.
 */
import "../../instruments.css";
import { instrumentBaseId, normalizeInstrumentDisplayId } from "@corvane/page/appState";
import { isGoingByTab } from "@corvane/page/keyboard";
import { Icon, PlatformAdapterContext, Spinner } from "@corvane/page/ui";
import { instrumentLibrary } from "@corvane/playback/library";
import type { DeviceKind } from "@corvane/sound-catalog";
import { useContext, useRef, useState, useSyncExternalStore } from "react";
import type { InstrumentOption } from "../catalog/instrumentOptions.ts";
import { useInstrumentCatalog } from "../catalog/useInstrumentCatalog.ts";
import { useUserPresetLibrary } from "../userPresets/useUserPresetLibrary.ts";
import { type BrowserPlace, FIRST_PLACE, placeOfOption } from "./browserPlace.ts";
import { InstrumentBrowser } from "./InstrumentBrowser.tsx";
import { InstrumentDownloadConfirm } from "./InstrumentDownloadConfirm.tsx";
import { rememberLastPreset } from "./lastPresets.ts";
import { reconcilePendingSelection, selectedInstrumentLabel } from "./shownSelection.ts";
import { type ChangeInstrument, type ChoiceOutcome, useInstrumentSelectActions } from "./useInstrumentSelectActions.ts";

interface InstrumentSelectorProps {
  readonly trackId: string;
  /** The track's preset or instrument. */
  readonly selectedInstrument: string | null | undefined;
  readonly onInstrumentChange: ChangeInstrument;
  readonly trackDeviceKind?: DeviceKind;
  /** Each change to another number than 0 opens the browser. */
  readonly openSignal?: number;
  /** Each change shows the forced preset, until the track has it. */
  readonly selectionEpoch?: number;
  readonly forcedPresetId?: string | null;
  /** In place of the sound's own name. */
  readonly selectedLabel?: string | null;
  readonly onSaveCurrentAsNew?: () => void;
  /** "source" stands in the header of an instrument's editor. */
  readonly variant?: "default" | "source";
  /** Takes the width that there is, as in a track's header. */
  readonly compact?: boolean;
}

/** Shows the name of a track's sound, and opens the browser in which another is chosen. */
export function InstrumentSelector(props: InstrumentSelectorProps) {
  const { trackId, trackDeviceKind = "synth", openSignal = 0, variant = "default", compact = false } = props;
  const [isOpen, setOpen] = useState(false);
  const [place, setPlace] = useState<BrowserPlace>({ ...FIRST_PLACE, tab: trackDeviceKind });
  // While set, it stands in for the track's own id, so the name can change before the track has
  // answered.
  const [pendingId, setPendingId] = useState<string | null>(null);
  const [choiceError, setChoiceError] = useState<string | null>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  const popup = useRef<HTMLDivElement>(null);
  const notices = useContext(PlatformAdapterContext);

  const ownerId = normalizeInstrumentDisplayId(props.selectedInstrument);
  const owner = {
    trackId,
    ownerId,
    selectionEpoch: props.selectionEpoch ?? 0,
    forcedPresetId: props.forcedPresetId ?? null,
  };
  // Both the inputs from before the change and the new ones are handed on, and
  // reconcilePendingSelection decides from them what becomes of the pending id.
  useChanges(owner, (before) => setPendingId((id) => reconcilePendingSelection(id, before, owner)));
  useChanges({ trackId }, () => setOpen(false));
  useChanges({ trackDeviceKind }, () => setPlace((now) => ({ ...now, tab: trackDeviceKind })));

  const actions = useInstrumentSelectActions({
    trackId,
    onInstrumentChange: props.onInstrumentChange,
    logPrefix: "[InstrumentSelector]",
  });
  const catalog = useInstrumentCatalog(actions.activeInstallId);
  const userPresets = useUserPresetLibrary();
  const synth = [...catalog.byDeviceKind.synth, ...userPresets.options];
  const all = [...synth, ...catalog.byDeviceKind.sampler, ...catalog.byDeviceKind.drums];
  const isDisabled = !catalog.isHydrated || catalog.catalogError !== null;
  const selectedId = pendingId ?? ownerId;
  // Has to stand below the constants above: open reads all and selectedId, and would throw if it
  // ran before they are set.
  useChanges({ openSignal }, () => openSignal !== 0 && open());
  // If the signal opens the browser while the catalog isn't ready, the next render pass closes it
  // again before it is drawn.
  if (isDisabled && isOpen) setOpen(false);

  const label =
    props.selectedLabel ??
    selectedInstrumentLabel({ selectedId, options: all, userPresetName: userPresets.byId.get(selectedId)?.name });
  const instrumentId = instrumentBaseId(selectedId);
  const isLoading =
    useSyncExternalStore(instrumentLibrary.subscribe, () => isLibraryLoading(instrumentId)) ||
    actions.loadingInstrumentId === instrumentId;

  function open() {
    const selected = all.find(({ id }) => id === selectedId);
    // The place follows the selected sound only within the tab at hand. placeOfOption gives no
    // tab, so applying it elsewhere would change the category of a list that isn't shown.
    if (selected) setPlace((now) => (now.tab === selected.deviceKind ? { ...now, ...placeOfOption(selected) } : now));
    setOpen(true);
  }
  function close() {
    setOpen(false);
    setChoiceError(null);
  }
  function closeAndFocusTrigger() {
    close();
    trigger.current?.focus({ preventScroll: true, focusVisible: isGoingByTab() });
  }

  async function select({ id, label: name, deviceKind }: InstrumentOption) {
    // Normalized in the same way as ownerId, so that the two have one form.
    const presetId = normalizeInstrumentDisplayId(id);
    setPendingId(presetId);
    setChoiceError(null);
    settle(presetId, await actions.selectInstrument(id, name, deviceKind));
  }
  /** From here on the track itself says what it has. */
  function settle(presetId: string, outcome: ChoiceOutcome) {
    // The download question is still open, so the pending name stays until it is answered.
    if (outcome.status === "asked") return;
    // Choices may overlap. If A is chosen and then B, and A's outcome arrives first, pendingId is
    // B and stays; B's own outcome clears it.
    setPendingId((id) => (id === presetId ? null : id));
    if (outcome.status !== "failed") return;
    // Null once the browser is unmounted. The message then goes to the notices, as there is no
    // popup to show it in.
    if (popup.current) setChoiceError(outcome.message);
    else notices?.notify("error", outcome.message);
  }
  const question = actions.pendingConfirm;

  return (
    <span className={`instrument-selector ${variant} ${compact ? "compact" : ""}`}>
      <button
        ref={trigger}
        type="button"
        className="pick"
        title={label}
        disabled={isDisabled}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        aria-controls={isOpen ? "instrument-selector-popup" : undefined}
        onClick={isOpen ? close : open}
        onKeyDown={(event) => {
          if (event.key !== "ArrowDown" || isOpen) return;
          event.preventDefault();
          open();
        }}
      >
        <b className="cut">{label}</b>
        {isLoading && <span className="studio-unseen">Instrument loading</span>}
        {isLoading ? <Spinner size={12} /> : <Icon name="chevron-down" size={12} />}
      </button>
      {isDisabled && (
        <span className="cut" role={catalog.catalogError ? "alert" : "status"}>
          {catalog.catalogError ?? "Loading instruments…"}
        </span>
      )}
      {isOpen && (
        <InstrumentBrowser
          trigger={trigger}
          popup={popup}
          label={label}
          selectedId={selectedId}
          options={{ synth, sampler: catalog.categorized, drums: catalog.byDeviceKind.drums }}
          place={place}
          onPlaceChange={setPlace}
          actions={actions}
          error={choiceError}
          onChoose={(option) => {
            // Closing first unmounts the popup, so a later failure is reported as a notice.
            // Stepping leaves it open and isn't remembered as the last preset.
            closeAndFocusTrigger();
            rememberLastPreset(option.deviceKind, option.id);
            void select(option);
          }}
          onStep={(option) => void select(option)}
          onClose={close}
          onEscape={closeAndFocusTrigger}
          onSaveCurrentAsNew={props.onSaveCurrentAsNew}
        />
      )}
      <InstrumentDownloadConfirm
        displayName={question?.displayName}
        onConfirm={async (isNeverAskedAgain) => {
          // Settles under the id that was asked about, which select has left pending.
          if (question) settle(question.presetId, await actions.confirmDownload(isNeverAskedAgain));
        }}
        onCancel={() => {
          actions.cancelDownloadConfirm();
          // Not a failure: the pending id is dropped without a message, and the name falls back to
          // the track's sound.
          if (question) settle(question.presetId, { status: "overtaken" });
        }}
      />
    </span>
  );
}

const isLibraryLoading = (instrumentId: string): boolean =>
  instrumentLibrary.isInstrumentLoading(instrumentId) || instrumentLibrary.isInstrumentRuntimeLoading(instrumentId);

/** Reacts to other inputs before anything is drawn with them. */
function useChanges<Inputs extends object>(inputs: Inputs, onChange: (before: Inputs) => void): void {
  // Starts with the first inputs, so nothing is reported on the first render: an openSignal that
  // is there from the start doesn't open the browser.
  const [before, setBefore] = useState(inputs);
  const isSame = (Object.keys(inputs) as (keyof Inputs)[]).every((key) => Object.is(before[key], inputs[key]));
  if (isSame) return;
  // Has to be stored in the same pass. Setting state here makes React render again at once, and
  // with the old inputs still in place they would differ each time and the rendering would loop.
  setBefore(inputs);
  onChange(before);
}
