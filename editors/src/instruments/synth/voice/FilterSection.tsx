/*
 * Edits the filter through a pad for cutoff and resonance together and a control for each. The
 * cutoff can be automated, so it runs through `useAutomatedControl`, while the resonance goes
 * straight to the patch. The automation's own positions are turned into hertz at the edge by
 * `inHertz`, so the pad, the control and the patch share one unit. How a move on the pad is sent
 * depends on whether automation is recording.
 */
import {
  ControlBar,
  ControlCell,
  CUTOFF_SCALE,
  cutoffFromPosition,
  cutoffToPosition,
  FILTER_CUTOFF_MAX_HZ,
  FILTER_CUTOFF_MIN_HZ,
  formatFrequency,
  ModuleSurface,
  ParamValueControl,
  PowerToggle,
  SegmentedTabs,
} from "@corvane/page/ui";
import { FILTER_Q_MAX, FILTER_Q_MIN, type FilterMode, type SynthFilterParams } from "@corvane/sound-catalog";
import { type InstrumentParameterAutomation, useAutomatedControl } from "../../device/useAutomatedControl.ts";
import { FilterXyPad } from "../../graphs/FilterXyPad.tsx";
import type { SynthVoiceTabProps } from "./SynthVoiceTab.tsx";

const TYPES: readonly { readonly value: FilterMode; readonly label: string; readonly title: string }[] = [
  { value: "lowpass", label: "LP", title: "Low-Pass" },
  { value: "highpass", label: "HP", title: "High-Pass" },
  { value: "bandpass", label: "BP", title: "Band-Pass" },
  { value: "notch", label: "Notch", title: "Notch" },
];

export function FilterSection({ patch, instrumentAutomation, onPatchUpdate, modTelemetry }: SynthVoiceTabProps) {
  const { filter } = patch;
  const { enabled, mode, q } = filter;
  // Any edit made through here also turns the filter on. The power toggle sends its update
  // directly, as it must be able to turn it off.
  const change = (update: Partial<SynthFilterParams>) => onPatchUpdate({ filter: { enabled: true, ...update } });
  const binding = instrumentAutomation?.("filter.cutoffHz", filter.cutoffHz);
  // Without a binding this stays undefined, and the cutoff is a plain control.
  const automation = binding && inHertz(binding);
  const cutoff = useAutomatedControl({
    automation,
    position: filter.cutoffHz,
    // Nothing to convert: the stored cutoff and the wrapped automation are both in hertz.
    toPosition: (hz) => hz,
    onEdit: (cutoffHz) => change({ cutoffHz, q }),
  });
  // The pad starts a gesture only when this is true. The cutoff control hands its drags to the
  // hook in any case.
  const isRecording = automation?.allowRecordingGesture ?? false;
  // True when a move of the cutoff belongs to the automation, either as a gesture or as part of a
  // write pass.
  const isPassing = isRecording || (automation?.allowWritePassRecording ?? false);
  // Blocks the pad and the cutoff control. The resonance control asks only for `enabled`, so it
  // can still be used while the cutoff is blocked.
  const isFree = enabled && !cutoff.isBlocked;

  // Live values need the filter to be on both in the patch and in the engine's report, which can
  // differ for a moment after a toggle.
  const live = enabled && modTelemetry?.filterEnabled ? modTelemetry.destinations : null;
  return (
    <section className="synth-section" aria-label="Filter">
      <header>
        <b className="strong">Filter</b>
        <span className="grow" />
        <SegmentedTabs
          size="sm"
          ariaLabel="Filter type"
          options={TYPES}
          value={mode}
          onChange={(next) => change({ mode: next })}
        />
        <PowerToggle
          label="Filter"
          enabled={enabled}
          onToggle={() => onPatchUpdate({ filter: { enabled: !enabled } })}
        />
      </header>
      <div className={`synth-module ${enabled ? "" : "off"}`}>
        <ModuleSurface>
          <FilterXyPad
            compact
            cutoffHz={cutoff.position}
            q={q}
            mode={mode}
            interactive={isFree}
            live={live && { cutoffHz: live.filterCutoffHz, q: live.filterQ }}
            onChange={(point) => {
              // With nothing to record, cutoff and resonance go out in one update, so a diagonal
              // drag does not split into two.
              if (!isPassing) {
                // The punch-out comes before the edit and gets hertz, which `inHertz` turns back
                // into a position.
                if (automation?.punchOutOnGesture) automation.onPunchOut(point.cutoffHz);
                change(point);
                return;
              }
              // While recording, the cutoff goes to the hook instead of the patch. Sending the
              // whole point through `change` here would write it past the automation. The
              // resonance follows only if it moved, so a drag along the cutoff alone sends no
              // patch update for it.
              cutoff.onChange(point.cutoffHz);
              // The resonance has no lane, so it is set as ever.
              if (point.q !== q) change({ q: point.q });
            }}
            onDragStart={() => isRecording && cutoff.onDragStart(cutoff.position)}
            onDragEnd={(point) => cutoff.onDragEnd(point.cutoffHz)}
            onDragCancel={cutoff.onDragCancel}
          />
          <ControlBar testId="synth-filter-bar">
            <ControlCell>
              <ParamValueControl
                label="Cutoff"
                value={cutoff.position}
                min={FILTER_CUTOFF_MIN_HZ}
                max={FILTER_CUTOFF_MAX_HZ}
                step={1}
                coarseStep={100}
                scale={CUTOFF_SCALE}
                enabled={isFree}
                title={cutoff.title}
                centered
                format={formatFrequency}
                onChange={cutoff.onChange}
                onDragStart={cutoff.onDragStart}
                onDragEnd={cutoff.onDragEnd}
                onDragCancel={cutoff.onDragCancel}
              />
            </ControlCell>
            <ControlCell>
              <ParamValueControl
                label="Resonance"
                value={q}
                min={FILTER_Q_MIN}
                max={FILTER_Q_MAX}
                step={0.1}
                coarseStep={1}
                enabled={enabled}
                centered
                format={(value) => value.toFixed(1)}
                onChange={(value) => change({ q: value })}
              />
            </ControlCell>
          </ControlBar>
        </ModuleSurface>
      </div>
    </section>
  );
}

/** Automation counts the cutoff by its place on the control; here it stays in hertz, so that what is typed is what is stored. */
function inHertz(automation: InstrumentParameterAutomation): InstrumentParameterAutomation {
  // The preview is tested by type because 0 is a valid position, which a test for truth would
  // drop. Without a number it stays undefined, so there is no preview to show.
  const { gesturePreviewUi } = automation;
  return {
    ...automation,
    gesturePreviewUi: typeof gesturePreviewUi === "number" ? cutoffFromPosition(gesturePreviewUi) : undefined,
    // This and the handlers below turn hertz back into a position, the reverse of the preview
    // above. The spread copies the original handlers, so one that takes a cutoff and is not
    // replaced here would get hertz where it expects a position.
    onPunchOut: (hz) => automation.onPunchOut(cutoffToPosition(hz)),
    onGestureStart: (hz) => automation.onGestureStart(cutoffToPosition(hz)),
    onGestureMove: (hz) => automation.onGestureMove(cutoffToPosition(hz)),
    onGestureEnd: (hz) => automation.onGestureEnd(cutoffToPosition(hz)),
    onPassValue: (hz) => automation.onPassValue(cutoffToPosition(hz)),
  };
}
