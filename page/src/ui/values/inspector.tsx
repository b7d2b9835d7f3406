/*
 * Draws the building blocks of an inspector panel: titled sections, labelled fields, action
 * buttons and groups of segments. State stays with the caller: a press or a choice goes out
 * through a callback, and the new state comes back as props. The select field is built on the
 * plain field, so both share one layout. Both kinds of action button take their tooltip and
 * accessible name from the same helper, which puts the reason for being disabled in place of the
 * usual tooltip.
 */
import "./values.css";
import type { CommandId } from "@corvane/agent";
import type { ReactNode } from "react";
import { Button, useKeptFocus } from "../Button.tsx";
import { Icon } from "../Icon.tsx";
import type { IconName } from "../iconShapes.ts";
import { formatCommandShortcut, formatCommandTitle } from "../shortcuts/commandShortcuts.ts";

interface InspectorSectionProps {
  readonly title: string;
  readonly headerAction?: ReactNode;
  readonly children: ReactNode;
}

/**
 * The title serves twice: as the heading that is seen, and as the accessible name that makes the
 * section a region of its own.
 */
export function InspectorSection({ title, headerAction, children }: InspectorSectionProps) {
  return (
    <section className="inspector-section" aria-label={title}>
      <header>
        <h3 className="grow cut strong">{title}</h3>
        {headerAction}
      </header>
      {children}
    </section>
  );
}

interface InspectorFieldProps {
  readonly label: string;
  readonly unit?: string;
  readonly tooltip?: string;
  /** The control, which the label names. */
  readonly children: ReactNode;
}

/**
 * The label element wraps the control, so a click on the text reaches it without an id to link the
 * two. That calls for one control among the children, since a label belongs to the first it finds.
 */
export function InspectorField({ label, unit, tooltip, children }: InspectorFieldProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the control is among the children.
    <label className="inspector-field" title={tooltip}>
      <span className="label grow cut">{label}</span>
      {children}
      {unit && <span className="unit">{unit}</span>}
    </label>
  );
}

interface InspectorSelectFieldProps {
  readonly label: string;
  readonly tooltip?: string;
  /**
   * Has to equal the value of one of the options to show as chosen. The options need distinct
   * values, because these are also their React keys.
   */
  readonly value: number;
  readonly ariaLabel: string;
  readonly onChange: (value: number) => void;
  readonly options: readonly { readonly value: number; readonly label: string }[];
}

/** One of several numbers. */
export function InspectorSelectField(props: InspectorSelectFieldProps) {
  // The DOM hands back the chosen value as a string, so it is turned into a number before the
  // caller gets it: "4" arrives as 4.
  const { label, tooltip, value, ariaLabel, onChange, options } = props;
  return (
    <InspectorField label={label} tooltip={tooltip}>
      <span className="inspector-select">
        <select value={value} aria-label={ariaLabel} onChange={(event) => onChange(Number(event.target.value))}>
          {options.map((option) => (
            <option key={option.value} value={option.value}>
              {option.label}
            </option>
          ))}
        </select>
        <Icon name="chevron-down" size={12} />
      </span>
    </InspectorField>
  );
}

interface ActionProps {
  readonly label: string;
  /**
   * Tooltip and accessible name, while the label is only the text on the button.
   */
  readonly title: string;
  readonly disabled?: boolean;
  /**
   * Counts only together with `disabled`; on a button that can be used it is ignored.
   */
  readonly disabledReason?: string;
  readonly onClick: () => void;
}

export interface InspectorActionButtonProps extends ActionProps {
  readonly command?: CommandId;
  readonly active?: boolean;
  /** Or a sign of a few letters. */
  readonly icon: IconName | { readonly sign: string };
}

export function InspectorActionButton(props: InspectorActionButtonProps) {
  const { label, command, active = false, icon } = props;
  // The disabled state and the click handler reach the button only through what this hook returns.
  // It is spread after the description, so it wins where both set the same prop.
  const kept = useKeptFocus({ disabled: props.disabled, onClick: props.onClick });
  // Without a command there is no shortcut to show. The drawn one is hidden from screen readers,
  // as the accessible name leaves it out too.
  const shortcut = command && formatCommandShortcut(command);
  return (
    <button
      type="button"
      {...describeAction(props)}
      {...kept}
      aria-pressed={active || undefined}
      className="inspector-action"
    >
      {typeof icon === "string" ? <Icon name={icon} size={14} /> : <span aria-hidden="true">{icon.sign}</span>}
      <span className="grow cut">{label}</span>
      {shortcut && (
        <span aria-hidden="true" className="label">
          {shortcut}
        </span>
      )}
    </button>
  );
}

export function InspectorHeaderAction(props: ActionProps) {
  return (
    <Button variant="ghost" size="row" {...describeAction(props)} disabled={props.disabled} onClick={props.onClick}>
      {props.label}
    </Button>
  );
}

/** Who can't use a button wants to know why; who can, what it does and with which keys. */
export function describeAction(action: Omit<ActionProps, "label" | "onClick"> & { readonly command?: CommandId }) {
  const { title, disabled, disabledReason, command } = action;
  // With the title "Split" and the reason "Select a clip", the tooltip is "Select a clip" and the
  // name "Split. Select a clip". Disabled without a reason falls through to the usual title.
  if (disabled && disabledReason) return { title: disabledReason, "aria-label": `${title}. ${disabledReason}` };
  return { title: command ? formatCommandTitle(command, title) : title, "aria-label": title };
}

/** The buttons of a switch side by side. The one that is pressed says so with `aria-pressed`. */
export function SegmentedGroup({ label, children }: { label: string; children: ReactNode }) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset brings a frame and a layout of its own.
    <div role="group" aria-label={label} className="bed fill inspector-segments">
      {children}
    </div>
  );
}
