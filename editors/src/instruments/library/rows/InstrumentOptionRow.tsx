/*
 * Draws one sound of the browser's list as an option button with its actions beside it. The row
 * holds no selection or highlight of its own: the parent passes both in and hears of clicks,
 * focus, keys and pointer movement through the callbacks. What is offered follows from the option,
 * since the synthesizer's sounds have nothing to download or remove. The actions are siblings of
 * the option button, not children, so their clicks and keys don't reach its handlers.
 */
import { Icon, type IconName, Spinner, useKeptFocus } from "@corvane/page/ui";
import type { KeyboardEvent, MouseEvent, ReactNode } from "react";
import type { InstrumentOption } from "../catalog/instrumentOptions.ts";

export interface InstrumentOptionRowProps {
  readonly option: InstrumentOption;
  /**
   * The chosen sound, which may be another row than the active one. It sets the check mark and the
   * aria attributes, while the active row takes the focus.
   */
  readonly isSelected: boolean;
  /** The row that the keyboard is at. */
  readonly isActive: boolean;
  readonly optionId: string;
  /** Something is being done with the option's instrument. */
  readonly isActionBusy: boolean;
  readonly onSelect: () => void;
  /**
   * Called on pointer movement over a row that isn't active yet, so not when the list scrolls
   * below a resting pointer.
   */
  readonly onMouseEnter: () => void;
  readonly onFocus: () => void;
  readonly onRowKeyDown: (event: KeyboardEvent) => void;
  /**
   * Whether the download and removal buttons appear depends on the option, not on these callbacks.
   * Audition is different: without its callback there is no button.
   */
  readonly onDownload?: () => void;
  readonly onRemove?: () => void;
  readonly onAudition?: () => void;
  readonly auditionDisabled?: boolean;
  readonly isAuditioning?: boolean;
  readonly extraActions?: ReactNode;
  readonly actionsAlwaysVisible?: boolean;
}

/** A sound in the browser's list, with what can be done to it. */
export function InstrumentOptionRow(props: InstrumentOptionRowProps) {
  const { option, isSelected, isActive, optionId, isActionBusy, onMouseEnter, onRowKeyDown } = props;
  const { label, installStatus, downloadProgress, isBasicSynth = false } = option;
  const { onAudition, auditionDisabled = false, isAuditioning = false, extraActions } = props;
  // Covers an installation under way as well as an action on this row, and blocks both audition
  // and download. Removal looks at the action alone.
  const isBusy = installStatus === "installing" || isActionBusy;
  // Among the synthesizer's sounds, only factory and user presets get an audition button, so the
  // plain one has none. The library's instruments pass this test, and auditionDisabled can still
  // block them.
  const canBeHeard = !isBasicSynth || option.isFactoryPreset || option.isUserPreset;
  const offersDownload = !isBasicSynth && option.canDownload;
  const offersRemoval = !isBasicSynth && option.canRemoveDownload;
  // Only the active row and its actions can be reached with Tab. Otherwise the user would have to
  // tab through the whole list to leave it.
  const tabIndex = isActive ? 0 : -1;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the pointer only moves the highlight; the button inside is the option.
    <div
      className={`row sound ${isActive ? "active" : ""}`}
      aria-current={isSelected || undefined}
      data-instrument-option-row={option.id}
      // Not when the list moves below a pointer that rests: the keyboard has the highlight then.
      onMouseMove={({ movementX, movementY }) => {
        if (!isActive && (movementX || movementY)) onMouseEnter();
      }}
    >
      <button
        type="button"
        role="option"
        id={optionId}
        aria-selected={isSelected}
        tabIndex={tabIndex}
        data-active-option={isActive || undefined}
        title={label}
        className={`sound-name ring-in ${isBasicSynth ? "" : installStatus}`}
        onMouseDown={preventDefault}
        onClick={props.onSelect}
        onFocus={props.onFocus}
        onKeyDown={onRowKeyDown}
      >
        <span className="cut">{label}</span>
        {option.savedAt && <span className="cut label">{option.savedAt}</span>}
        {installStatus === "installing" && downloadProgress !== undefined && (
          <span className="num">{downloadProgress}%</span>
        )}
      </button>
      {((onAudition && canBeHeard) || offersDownload || offersRemoval || extraActions) && (
        <span className={`sound-actions ${props.actionsAlwaysVisible ? "shown" : ""}`}>
          {onAudition && canBeHeard && (
            <RowAction
              label={`Audition ${label}`}
              icon="play"
              tabIndex={tabIndex}
              isSpinning={isAuditioning}
              disabled={auditionDisabled || isBusy}
              onPress={onAudition}
              onKeyDown={(event) => {
                // These press it, and would choose the row.
                if (event.key === "Enter" || event.key === " ") event.stopPropagation();
                else onRowKeyDown(event);
              }}
            />
          )}
          {offersRemoval && (
            <RowAction
              label={`Remove download for ${label}`}
              icon="trash-2"
              tabIndex={tabIndex}
              isSpinning={isActionBusy}
              disabled={isActionBusy}
              onPress={props.onRemove}
            />
          )}
          {offersDownload && (
            <RowAction
              label={`Download ${label}`}
              icon="download"
              className="shown"
              tabIndex={tabIndex}
              isSpinning={isBusy}
              disabled={isBusy}
              onPress={props.onDownload}
            />
          )}
          {extraActions}
        </span>
      )}
      {isSelected && (
        <span className="sound-check">
          <Icon name="check" size={14} />
        </span>
      )}
    </div>
  );
}

interface RowActionProps {
  readonly label: string;
  readonly icon: IconName;
  readonly tabIndex: number;
  readonly isSpinning: boolean;
  readonly disabled: boolean;
  readonly className?: string;
  readonly onPress?: () => void;
  /**
   * The audition button passes the row's key handling on here, because it lies beside the option
   * button and its keys wouldn't bubble there.
   */
  readonly onKeyDown?: (event: KeyboardEvent) => void;
}

/**
 * The remaining props, tabIndex and onKeyDown, go straight to the button. They are spread first,
 * so the attributes written after them win.
 */
function RowAction({ label, icon, isSpinning, disabled, className = "", onPress, ...rest }: RowActionProps) {
  const kept = useKeptFocus({ disabled, onClick: onPress });
  return (
    <button
      {...rest}
      {...kept}
      type="button"
      aria-label={label}
      title={label}
      className={`icon-btn small ${className}`}
      onMouseDown={preventDefault}
    >
      {isSpinning ? <Spinner /> : <Icon name={icon} size={14} />}
    </button>
  );
}

/** The search field keeps the focus while the mouse is used. */
export const preventDefault = (event: MouseEvent) => event.preventDefault();
