/*
 * Lets the user tick which models the chat's selector offers by default. The ticked ids are read
 * from one user setting, and each tick writes a complete new list back to it, so the button's
 * count and the boxes follow the saved value. The panel stays open between ticks, since its
 * content makes no use of the closing callback.
 */
import { CHAT_MODEL_OPTIONS, DEFAULT_CHAT_MODELS } from "../../models/chatModels.ts";
import { ModelProviderIcon } from "../../models/ModelProviderIcon.tsx";
import { Icon } from "../../ui/Icon.tsx";
import { MENU_ITEM_ICON_CLASS, MENU_TRAILING_ICON_CLASS, menuItemClassName } from "../../ui/menu/menuClasses.ts";
import { SettingsRow } from "../frame/SettingsRows.tsx";
import { useAccountSettingsLoaded, useUserSetting, useUserSettingsActions } from "../UserSettingsProvider.tsx";
import { PickerButton } from "./PickerButton.tsx";

export function DefaultModelsRow() {
  const { updateUserSettings } = useUserSettingsActions();
  // Null and undefined both show the studio's list. The first tick starts from that list, so
  // unticking one of its models saves the remaining ones as the user's own.
  const chosen = useUserSetting("default_models") ?? DEFAULT_CHAT_MODELS;
  // What is shown before is the studio's choice: a change to it would replace the user's own.
  const isLoaded = useAccountSettingsLoaded();
  // Each call works on the list of this render, not on one read afresh at the click.
  const toggle = (id: string) => updateUserSettings({ default_models: toggleDefaultModel(chosen, id) });
  return (
    <SettingsRow
      title="Default models in chat selector"
      description="Choose which models appear by default in the chat model dropdown"
      control={
        <PickerButton
          label="Select default chat models"
          text={isLoaded && chosen.length > 0 ? `${chosen.length} selected` : "Select"}
          role="group"
          panelLabel="Default chat models"
          disabled={!isLoaded}
          className="default-models"
        >
          {() =>
            CHAT_MODEL_OPTIONS.map(({ value: id, label }) => (
              <label key={id} className={menuItemClassName()}>
                <input
                  type="checkbox"
                  aria-label={`Toggle ${label}`}
                  checked={chosen.includes(id)}
                  onChange={() => toggle(id)}
                />
                <ModelProviderIcon modelId={id} className={`model-icon ${MENU_ITEM_ICON_CLASS}`} />
                <span className="grow cut">{label}</span>
                {chosen.includes(id) && <Icon name="check" size={14} className={MENU_TRAILING_ICON_CLASS} />}
              </label>
            ))
          }
        </PickerButton>
      }
    />
  );
}

/** Without any model, the studio's own choice is back. */
function toggleDefaultModel(chosen: readonly string[], id: string): string[] | null {
  // A newly ticked id goes to the end. From [a, b], toggling c gives [a, b, c] and toggling a
  // gives [b]; toggling b in [b] leaves nothing, so null is saved.
  const next = chosen.includes(id) ? chosen.filter((other) => other !== id) : [...chosen, id];
  return next.length > 0 ? next : null;
}
