/*
 * Renders one radio-style button per model, with its provider icon, name and a check mark on the
 * chosen one, and hands a click's id to the caller. Nothing is stored here but the row that last
 * had focus, which in compact mode decides where the Tab key lands. Compact rows show the provider
 * alone; the others add the category on a second line.
 */
import "./models.css";
import { modelProviderName } from "@corvane/agent-contracts";
import { useState } from "react";
import { type ChatModelOption, MODEL_CATEGORY_LABELS } from "../../models/chatModels.ts";
import { ModelProviderIcon } from "../../models/ModelProviderIcon.tsx";
import { MODEL_DESCRIPTIONS } from "../../models/modelDescriptions.ts";
import { Icon } from "../../ui/Icon.tsx";
import { MENU_ITEM_ICON_CLASS, MENU_TRAILING_ICON_CLASS, menuItemClassName } from "../../ui/menu/menuClasses.ts";

interface ChatModelMenuItemsProps {
  readonly models: readonly ChatModelOption[];
  readonly selectedId: string | undefined;
  readonly onChoose: (id: string) => void;
  /** One line a model, for the chat's menu. One of its rows is in the tab order. */
  readonly compact?: boolean;
}

/** The rows of a menu that chooses a model. */
export function ChatModelMenuItems({ models, selectedId, onChoose, compact = false }: ChatModelMenuItemsProps) {
  const [focusedId, setFocusedId] = useState<string>();
  // False for undefined too, so a row that was never focused or a selection outside the list is
  // passed over.
  const isListed = (id: string | undefined) => models.some(({ value }) => value === id);
  // Focus wins over selection, and the first row is the last resort. With rows a, b, c, b selected
  // and c last focused, c is reachable; if c leaves the list, b is.
  const reachableId = [focusedId, selectedId].find(isListed) ?? models[0]?.value;
  return models.map(({ value: id, label, category }) => {
    const description = MODEL_DESCRIPTIONS[id];
    const provider = modelProviderName(id);
    return (
      <button
        key={id}
        type="button"
        role="menuitemradio"
        aria-checked={id === selectedId}
        tabIndex={compact && id === reachableId ? 0 : -1}
        className={`${menuItemClassName()} ${compact ? "" : "two-lines"}`}
        {...(compact ? { "aria-description": description } : { title: description })}
        onFocus={() => setFocusedId(id)}
        onClick={() => onChoose(id)}
      >
        <ModelProviderIcon modelId={id} className={`model-icon ${MENU_ITEM_ICON_CLASS}`} />
        <span className="grow cut">
          {label}
          {compact ? (
            <small className="util label"> {provider}</small>
          ) : (
            <small className="label">
              {provider} · {MODEL_CATEGORY_LABELS[category]}
            </small>
          )}
        </span>
        {id === selectedId && <Icon name="check" size={14} className={MENU_TRAILING_ICON_CLASS} />}
      </button>
    );
  });
}
