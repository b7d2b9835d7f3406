/*
 * Edits the chat font size as typed text that becomes a setting only on commit. TextSizeRow owns
 * the link to the stored value, and SizeField holds the draft. Committing parses the draft, shows
 * the result in the field and reports it if it differs from the stored size.
 */
import { resolveChatFontSizePx } from "@corvane/agent";
import { type KeyboardEvent, useState } from "react";
import { DEFAULT_CHAT_FONT_SIZE_PX, MAX_CHAT_FONT_SIZE_PX, MIN_CHAT_FONT_SIZE_PX } from "../../theme/fontTokens.ts";
import { Button } from "../../ui/Button.tsx";
import { NUMBER_FIELD, readTypedNumber, stepsNumber } from "../../ui/values/typedNumber.ts";
import { useSelectOnEntry } from "../../ui/values/useSelectOnEntry.ts";
import { SettingsRow } from "../frame/SettingsRows.tsx";
import { useUserSetting, useUserSettingsActions } from "../UserSettingsProvider.tsx";

export function TextSizeRow() {
  const { updateUserSettings } = useUserSettingsActions();
  const stored = useUserSetting("chat_font_size_px");
  return (
    <SettingsRow
      title="Text size"
      description="Size of chat, settings, and dialog text, from 10 to 20 px."
      control={
        <>
          <SizeField stored={stored} onCommit={(size) => updateUserSettings({ chat_font_size_px: size })} />
          <Button
            variant="ghost"
            aria-label="Reset text size"
            disabled={stored === DEFAULT_CHAT_FONT_SIZE_PX}
            onClick={() => updateUserSettings({ chat_font_size_px: DEFAULT_CHAT_FONT_SIZE_PX })}
          >
            Reset
          </Button>
        </>
      }
    />
  );
}

const RANGE = { min: MIN_CHAT_FONT_SIZE_PX, max: MAX_CHAT_FONT_SIZE_PX };

/** Nothing counts before the field is left or Enter is pressed. */
function SizeField({ stored, onCommit }: { stored: number; onCommit: (size: number) => void }) {
  const [text, setText] = useState(String(stored));
  const entry = useSelectOnEntry();
  // Remembers which stored size the draft was last matched to, so a change from outside, such as
  // Reset, can be told from the user's own typing.
  const [followed, setFollowed] = useState(stored);
  // Setting state while rendering makes React render again at once, before the old text is
  // painted. Updating followed ends it after one round; without that the condition would stay true
  // and loop.
  if (followed !== stored) {
    setFollowed(stored);
    setText(String(stored));
  }

  function commit() {
    const size = parseTextSize(text, stored);
    // Needed even when the size is unchanged: with 20 stored, typing 25 gives 20 again, so no new
    // stored value arrives to replace the "25" in the field.
    setText(String(size));
    if (size !== stored) onCommit(size);
  }
  function onKeyDown(event: KeyboardEvent<HTMLInputElement>) {
    // A key that was used for stepping the number is finished here.
    if (stepsNumber(event, { ...RANGE, step: 1 })) return;
    if (event.key === "Enter") commit();
    // With an unchanged draft, Escape passes on and may close the page. With a changed one it only
    // restores the draft, so a second press is needed to close.
    if (event.key !== "Escape" || text === String(stored)) return;
    // Otherwise the page would close too.
    event.stopPropagation();
    setText(String(stored));
  }

  return (
    <label className="field settings-number">
      <input
        {...NUMBER_FIELD}
        aria-label="Text size in pixels"
        value={text}
        {...entry}
        onChange={(event) => setText(event.target.value)}
        onBlur={commit}
        onKeyDown={onKeyDown}
      />
      <span className="unit">px</span>
    </label>
  );
}

/** What was typed as a size that text can have. */
function parseTextSize(text: string, stored: number): number {
  // Text that cannot be read as a finite number falls back to the stored size, so the field never
  // commits NaN.
  const typed = readTypedNumber(text, { value: 1, text: "1 px", ...RANGE });
  return Number.isFinite(typed) ? resolveChatFontSizePx(typed) : stored;
}
