/*
 * Draws one effect from its panel model, with a head of buttons, a picture and a row of controls.
 * It keeps no state: toggling, removing and choosing a preset go straight to the callbacks it is
 * given. The main control comes first, and each control is drawn as a dropdown or a scrub field
 * after its automation has been checked.
 */
import "./cards.css";
import { deviceCardOpacity, Icon, IconButton, RackDropdown, ScrubValueField } from "@corvane/page/ui";
import type { CSSProperties, HTMLAttributes, ReactNode, Ref } from "react";
import { FOLLOWS_LANE } from "../../automation/index.ts";
import type { EffectControl, EffectPanelModel } from "../panels/effectPanel.ts";
import { withSpecEntry } from "../rackControl.ts";
import { EffectPresetMenu } from "./EffectPresetMenu.tsx";

/** What makes the card's name the handle by which it is dragged. */
export interface CardDragHandle {
  readonly ref: Ref<HTMLButtonElement>;
  /**
   * Spread before the card's own class, label and title, which therefore win over any given here.
   */
  readonly props: HTMLAttributes<HTMLButtonElement>;
}

interface EffectCardProps extends Omit<EffectPanelModel, "routing"> {
  /**
   * Without it the card has no remove button.
   */
  readonly onRemove?: () => void;
  /**
   * Takes the place of the `routing` left out of the model: the card only shows the ready node,
   * ahead of the presets.
   */
  readonly headerMenu?: ReactNode;
  readonly dragHandle?: CardDragHandle;
}

/** One effect of the rack: its head, its picture and its controls. */
export function EffectCard(props: EffectCardProps) {
  // The status label shows only while the effect is off, so leaving `showStatusLabel` out adds
  // nothing to an enabled card.
  const { title, accent, enabled, showStatusLabel = true, onToggle, visual, main, controls } = props;
  const { preset, presets, onPresetSelect, onRemove, headerMenu, dragHandle } = props;
  const dragLabel = `Drag to reorder ${title}`;
  const toggleLabel = `${enabled ? "Bypass" : "Enable"} ${title}`;
  return (
    <article
      className="effect-card"
      data-enabled={enabled}
      style={{ "--accent": accent, opacity: deviceCardOpacity(enabled) } as CSSProperties}
    >
      <header>
        <button
          type="button"
          {...dragHandle?.props}
          ref={dragHandle?.ref}
          className="drag-handle"
          aria-label={dragLabel}
          title={dragLabel}
        >
          <Icon name="grip-vertical" size={12} className="when-used" />
          <b className="cut" title={title}>
            {title}
          </b>
          {showStatusLabel && !enabled && <span className="cut">Bypassed</span>}
        </button>
        {headerMenu}
        {presets.length > 0 && (
          <EffectPresetMenu
            preset={preset}
            presets={presets}
            accent={accent}
            enabled={enabled}
            onSelect={onPresetSelect}
          />
        )}
        <button
          type="button"
          className="icon-btn small"
          aria-pressed={enabled}
          aria-label={toggleLabel}
          title={toggleLabel}
          data-rack-effect-focus="true"
          onClick={onToggle}
        >
          <i className="dot" />
        </button>
        {onRemove && (
          <IconButton
            icon="x"
            size="row"
            label={`Remove ${title} from rack`}
            className="when-used remove"
            onClick={onRemove}
          />
        )}
      </header>
      <div className="well">{visual}</div>
      <div className="effect-controls">
        {[...(main ? [main] : []), ...controls].map((control) => (
          <CardControl key={control.label} title={title} accent={accent} enabled={enabled} control={control} />
        ))}
      </div>
    </article>
  );
}

interface CardControlProps extends Pick<EffectPanelModel, "title" | "accent" | "enabled"> {
  readonly control: EffectControl;
}

/**
 * The list above uses each label as a key, so the labels within one effect must differ.
 */
function CardControl({ title, accent, enabled, control }: CardControlProps) {
  // An explicit `automationBlockManualMove` decides, even when it is false: with readback on, the
  // control then stays movable though it is marked as automated. Only when it is left out does
  // readback lock the control.
  const isLocked = isControlLockedByAutomation(control);
  // Spread after the control's own properties, so these win, including a `title` of undefined,
  // which clears the control's own. A control can be moved only when the effect is on and
  // automation doesn't lock it.
  const shared = {
    accent,
    enabled: enabled && !isLocked,
    title: isLocked ? FOLLOWS_LANE : undefined,
    ariaLabel: `${title} ${control.label}`,
    automationActive: control.automationReadback,
  };
  // Only the scrub field goes through `withSpecEntry`; a mode is passed on as it is.
  return control.kind === "mode" ? (
    <RackDropdown {...control} {...shared} />
  ) : (
    <ScrubValueField {...withSpecEntry(control)} {...shared} />
  );
}

/** Who isn't told whether a hand may interfere leaves the control to its automation. */
export const isControlLockedByAutomation = ({
  automationBlockManualMove,
  automationReadback = false,
}: Pick<EffectControl, "automationBlockManualMove" | "automationReadback">): boolean =>
  automationBlockManualMove ?? automationReadback;
