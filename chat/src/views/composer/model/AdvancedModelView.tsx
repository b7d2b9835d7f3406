/*
 * Shows the models as a menu and, under it, a slider for the reasoning effort of the current one.
 * Both write a choice to the control that is passed in and keep no copy of it. The menu starts
 * with the short list and can be switched to all models; each switch scrolls the checked row into
 * view.
 */
import { canonicalModelId } from "@corvane/agent-contracts";
import {
  CHAT_MODEL_OPTIONS,
  type ChatModelOption,
  findChatModelOption,
  getModelEffortChoices,
  resolveDefaultChatModels,
} from "@corvane/page/models";
import { ChatModelMenuItems, useUserSetting } from "@corvane/page/settings";
import { handleMenuKeyNavigation, MENU_SEPARATOR_CLASS, menuItemClassName } from "@corvane/page/ui";
import { useLayoutEffect, useRef, useState } from "react";
import { chatModelLabel } from "../../transcript/list/modelChangeMarkers.ts";
import { ModelEffortHeader } from "./ModelEffortHeader.tsx";
import { StopSlider } from "./StopSlider.tsx";
import type { ModelControl } from "./useModelControl.ts";

export function AdvancedModelView({ control }: { readonly control: ModelControl }) {
  const { model, effort, setModel, setEffort } = control;
  const [showsAll, setShowsAll] = useState(false);
  const short = shortModelList(useUserSetting("default_models"), model);
  const list = useRef<HTMLDivElement>(null);
  // Another list, another place of the checked row.
  useLayoutEffect(() => scrollCheckedItemIntoView(list.current), [showsAll]);

  // Empty for a model without effort choices, which leaves the slider out.
  const choices = getModelEffortChoices(model) ?? [];
  // -1 when the effort is none of the choices: the title then falls back to the model's label, the
  // subtitle goes, and the slider gets null instead of an index.
  const chosen = choices.findIndex(({ level }) => level === effort);
  const label = chatModelLabel(model);
  const effortTitle = choices[chosen]?.label;
  return (
    <>
      <ModelEffortHeader title={effortTitle ?? label} subtitle={effortTitle && label} />
      <div role="menu" aria-label="Model" className="model-menu" onKeyDown={handleMenuKeyNavigation}>
        <div ref={list} className="model-list scroll">
          <ChatModelMenuItems
            compact
            models={showsAll ? CHAT_MODEL_OPTIONS : short}
            selectedId={canonicalModelId(model)}
            onChoose={setModel}
          />
        </div>
        <hr className={MENU_SEPARATOR_CLASS} />
        <button type="button" role="menuitem" className={menuItemClassName()} onClick={() => setShowsAll(!showsAll)}>
          {showsAll ? "Show fewer models" : "Show more models"}
        </button>
      </div>
      {choices.length > 0 && (
        <StopSlider
          label="Reasoning effort"
          stops={choices.map((choice) => ({ key: choice.level, valueText: choice.label }))}
          value={chosen < 0 ? null : chosen}
          onMove={(index) => setEffort(choices[index]!.level)}
        />
      )}
    </>
  );
}

/** The user's own list. The current model stands in it in any case. */
function shortModelList(setting: readonly string[] | null, model: string): readonly ChatModelOption[] {
  const ids = resolveDefaultChatModels(setting);
  const listed = CHAT_MODEL_OPTIONS.filter(({ value }) => ids.includes(value));
  const current = findChatModelOption(model);
  // Put in front only when the user's list lacks it, so its row is there to be checked. A model
  // for which no option is found adds nothing.
  return current && !listed.includes(current) ? [current, ...listed] : listed;
}

/** Moves the list alone: the browser's own way would move the page too. */
function scrollCheckedItemIntoView(list: HTMLElement | null): void {
  const item = list?.querySelector("[aria-checked=true]")?.getBoundingClientRect();
  if (!list || !item) return;
  const { top, bottom } = list.getBoundingClientRect();
  // With a list from 100 to 300, an item from 320 to 350 adds 50 to scrollTop, and one that starts
  // at 80 takes 20 off. An item that lies in between moves nothing.
  if (item.top < top) list.scrollTop -= top - item.top;
  else if (item.bottom > bottom) list.scrollTop += item.bottom - bottom;
}
