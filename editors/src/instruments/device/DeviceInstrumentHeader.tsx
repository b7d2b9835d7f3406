/*
 * Draws the header of an instrument: icon, name, selector, further controls and the Reset button.
 * Reset doesn't call onReset itself. The click goes to useResetPresetFlow, which also says whether
 * ResetPresetConfirm is open and takes the answer given there. The look of the button depends on
 * whether the sound differs from its preset.
 */
import "../instruments.css";
import { Button } from "@corvane/page/ui";
import type { DeviceKind, TrackInstrumentSource } from "@corvane/sound-catalog";
import type { ReactNode } from "react";
import { isInstrumentSourceModified } from "../../music/index.ts";
import { ResetPresetConfirm } from "../synthHeader/ResetPresetConfirm.tsx";
import { useResetPresetFlow } from "../synthHeader/useResetPresetFlow.ts";

interface DeviceInstrumentHeaderProps {
  readonly name: string;
  readonly deviceKind: DeviceKind;
  readonly presetId: string;
  readonly instrumentSource: TrackInstrumentSource;
  readonly icon?: ReactNode;
  readonly selector?: ReactNode;
  /**
   * Handed to the reset flow and not to the button, so that a question can come in between.
   */
  readonly onReset: () => void;
  /** Makes the name a button. */
  readonly onNameClick?: () => void;
  /**
   * Stands after the spacer, right before the Reset button.
   */
  readonly children?: ReactNode;
}

/** Names an instrument that plays samples, and puts its sound back to how the preset has it. */
export function DeviceInstrumentHeader(props: DeviceInstrumentHeaderProps) {
  const { name, deviceKind, presetId, instrumentSource, icon, selector, onReset, onNameClick, children } = props;
  // The flow and the button's "shown" class are given the same three values, so both judge the
  // same sound. The button is in the page even without that class.
  const sound = { deviceKind, presetId, instrumentSource };
  // The hook holds the state of the question: the button calls requestReset, and the dialog
  // answers with confirmReset or cancelReset.
  const reset = useResetPresetFlow({ ...sound, onReset });
  return (
    <header className="device-header" data-testid="device-instrument-header">
      {icon && <span data-testid="device-instrument-header-icon">{icon}</span>}
      {onNameClick ? (
        <button type="button" onClick={onNameClick}>
          <b>{name}</b>
        </button>
      ) : (
        <b>{name}</b>
      )}
      {selector}
      <span className="grow" />
      {children}
      <Button
        variant="ghost"
        size="row"
        className={`device-reset ${isInstrumentSourceModified(sound) ? "shown" : ""}`}
        aria-label={`Reset ${name} preset`}
        title="Reset preset"
        onClick={reset.requestReset}
      >
        Reset
      </Button>
      <ResetPresetConfirm
        deviceName={name}
        open={reset.isConfirmOpen}
        onConfirm={reset.confirmReset}
        onCancel={reset.cancelReset}
      />
    </header>
  );
}
