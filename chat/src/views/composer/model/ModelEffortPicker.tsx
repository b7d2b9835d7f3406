/*
 * Draws the button that names the current model or preset and mounts the popover while it is open.
 * Whether it is open is kept here; the popover asks to be closed through onClose. Both share a ref
 * that tells whether a pointer or a key was used last, and the popover places the focus by it.
 */
import { findModelProvider } from "@corvane/agent-contracts";
import { ModelProviderIcon } from "@corvane/page/models";
import { Icon } from "@corvane/page/ui";
import { useRef, useState } from "react";
import { ModelEffortPopover } from "./ModelEffortPopover.tsx";
import { modelEffortTriggerLabel } from "./modelLabels.ts";
import type { ModelControl } from "./useModelControl.ts";
import "./model.css";

interface ModelEffortPickerProps {
  readonly control: ModelControl;
  readonly className?: string;
}

/** Names the model that the agent will use, and opens the choice of another. */
export function ModelEffortPicker({ control, className = "" }: ModelEffortPickerProps) {
  const [isOpen, setOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  /** Who works with the keys finds the focus on a control, others on the popover. */
  const usesPointer = useRef(false);
  const { short, full } = modelEffortTriggerLabel(control);
  return (
    <>
      <button
        ref={trigger}
        type="button"
        aria-label={`Model and effort: ${full}`}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        className={`btn quiet model-trigger ${className}`}
        onPointerDown={() => {
          // Pointer down and key down come before the click they cause, so the ref is already
          // right when the popover mounts.
          usesPointer.current = true;
        }}
        onKeyDown={() => {
          usesPointer.current = false;
        }}
        onClick={() => {
          // The popover counts the button as inside, so a press on it closes nothing there. This
          // click does, after putting the focus on the button.
          if (isOpen) trigger.current?.focus();
          setOpen(!isOpen);
        }}
      >
        {!control.modelLabelOverride && findModelProvider(control.model) && (
          <ModelProviderIcon modelId={control.model} className="model-icon" />
        )}
        <span className="cut">{short}</span>
        <Icon name="chevron-down" size={12} />
      </button>
      {isOpen && (
        <ModelEffortPopover
          control={control}
          trigger={trigger}
          usesPointer={usesPointer}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}
