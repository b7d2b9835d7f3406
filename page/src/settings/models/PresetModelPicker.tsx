/*
 * Joins the picker button and the model menu into a control that chooses one model from all chat
 * models, with the value held by the caller.
 */
import { CHAT_MODEL_OPTIONS, findChatModelOption } from "../../models/chatModels.ts";
import { ChatModelMenuItems } from "./ChatModelMenuItems.tsx";
import { PickerButton } from "./PickerButton.tsx";

interface PresetModelPickerProps {
  /** The preset's. */
  readonly label: string;
  readonly model: string;
  readonly onChoose: (model: string) => void;
  readonly disabled?: boolean;
}

export function PresetModelPicker({ label, model, onChoose, disabled }: PresetModelPickerProps) {
  // A model that isn't among the options shows its raw id on the button, and no row is checked.
  const option = findChatModelOption(model);
  return (
    <PickerButton
      label={`${label} model`}
      text={option?.label ?? model}
      role="menu"
      disabled={disabled}
      className="preset-model"
    >
      {(closeAndRestoreFocus) => (
        <ChatModelMenuItems
          models={CHAT_MODEL_OPTIONS}
          selectedId={option?.value}
          onChoose={(id) => {
            // The choice is reported first, then the menu closes and focus is restored.
            onChoose(id);
            closeAndRestoreFocus();
          }}
        />
      )}
    </PickerButton>
  );
}
