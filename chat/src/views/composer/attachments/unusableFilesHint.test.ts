/*
 * Checks the hints for files that can't be used: first each kind of failure by itself, then two
 * lists for which nothing but the closing sentence may appear.
 */
import { expect, it } from "vitest";
import type { ComposerAttachment } from "../../../state/composerAttachmentsSlice.ts";
import { unusableFilesHint } from "./unusableFilesHint.ts";

/**
 * Every name that doesn't end in ".mid" counts as audio, even "lyrics.pdf". That does no harm, as
 * the hint looks at the kind only for "failed_to_parse".
 */
const chip = (fileName: string, error = "unsupported_type") =>
  ({ fileName, status: "error", error, kind: fileName.endsWith(".mid") ? "midi" : "audio" }) as ComposerAttachment;

it("says what helps for files that can't be attached, and why the message isn't sent", () => {
  expect(unusableFilesHint([{ status: "ready" } as ComposerAttachment])).toBeNull();
  // Each chip is paired with a piece of the advice its hint must contain; the rest of the wording
  // is free to change.
  const cases = [
    [chip("Song.corbundle"), "File, Import Project…"],
    [chip("Memo.m4a"), "WAV, FLAC or MP3"],
    [chip("voice.ogg", "failed_to_parse"), "to WAV"],
    [chip("tune.mid", "failed_to_parse"), "export the MIDI file again"],
    [chip("on a stick.wav", "unreadable"), "disk is connected"],
    [chip("in a tab.wav", "no_path"), "Make room on your disk"],
    [chip("lyrics.pdf"), "into the message"],
    [chip("sixth.wav", "too_many"), "attach it again"],
  ] as const;
  const hints = cases.map(([one]) => unusableFilesHint([one]));
  expect(hints).toEqual(cases.map(([, remedy]) => expect.stringContaining(remedy)));
  const ready = Array(5).fill({ status: "ready" } as ComposerAttachment);
  // No advice fits either list. With five ready files and a sixth refused, 6 − 1 = 5 places are
  // taken, so the hint must not speak of room for another.
  for (const chips of [[chip("photo.jpg")], [...ready, chip("sixth.wav", "too_many")]]) {
    expect(unusableFilesHint(chips)).toBe("Remove the files that can't be used, then send.");
  }
});
