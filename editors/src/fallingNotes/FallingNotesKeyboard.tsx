/*
 * Lays out the piano keys from the shared key columns, scaled from white-key units to pixels. The
 * sounding notes are first grouped by pitch and reduced to one colour per pitch, and each key then
 * looks up its own pitch. White keys are rendered before black ones, so that black ones come later
 * in the document and can lie over them. The component is memoised, so the identity of the list of
 * active notes decides whether a new playback frame reaches it.
 */
import { getTrackColor, type RgbColor, useAgentTheme } from "@corvane/page/theme";
import { type CSSProperties, memo } from "react";
import type { FallingNote } from "./collectFallingNotes.ts";
import { BLACK_KEY_SIZE, KEY_COLUMNS, type KeyColumn, WHITE_KEY_COUNT } from "./keyColumns.ts";

interface FallingNotesKeyboardProps {
  readonly activeNotes: readonly Pick<FallingNote, "pitch" | "colorIndex">[];
  readonly width: number;
  readonly height: number;
}

interface KeyProps {
  readonly column: KeyColumn;
  readonly keyWidth: number;
  /** Of the tracks that play it. */
  readonly color: string | undefined;
}

const NEUTRAL = { dark: ["#e8e8e8", "#1a1a1a"], light: ["#ffffff", "#2d2d2d"] } as const;

/** The keys light up in the colours of the tracks that play them. */
export const FallingNotesKeyboard = memo(function FallingNotesKeyboard(props: FallingNotesKeyboardProps) {
  const { activeNotes, width, height } = props;
  const { base } = useAgentTheme();
  const [white, black] = NEUTRAL[base];
  // White keys alone share the width, since black ones lie over the lines between them: 1000
  // pixels over 50 white keys make 20 each.
  const keyWidth = width / WHITE_KEY_COUNT;
  const colors = keyColors(activeNotes);
  const keyOf = (column: KeyColumn) => ({ column, keyWidth, color: colors.get(column.pitch) });
  return (
    <div
      className="falling-notes-keyboard"
      style={{ width, height, "--white-key": white, "--black-key": black } as CSSProperties}
      aria-hidden
    >
      {KEY_COLUMNS.map((column) => !column.isBlack && <WhiteKey key={column.pitch} {...keyOf(column)} />)}
      {KEY_COLUMNS.map(
        (column) =>
          column.isBlack && <BlackKey key={column.pitch} {...keyOf(column)} height={height * BLACK_KEY_SIZE} />,
      )}
    </div>
  );
});

function WhiteKey({ column, keyWidth, color }: KeyProps) {
  // A pitch divisible by 12 is a C and gets a label: 60 / 12 - 1 gives C4.
  const { pitch } = column;
  return (
    <i className="white-key" style={keyStyle({ column, keyWidth, color }, 20)}>
      {pitch % 12 === 0 && (
        <span style={{ fontSize: `min(var(--ravo-font-size-chat), ${0.3 * keyWidth}px)` }}>
          C{Math.floor(pitch / 12) - 1}
        </span>
      )}
    </i>
  );
}

function BlackKey({ height, ...key }: KeyProps & { readonly height: number }) {
  return <i className="black-key" style={{ ...keyStyle(key, 16), height }} />;
}

/**
 * Without a colour the spread adds nothing, and the key's style has neither background nor glow.
 */
const keyStyle = ({ column, keyWidth, color }: KeyProps, glow: number): CSSProperties => ({
  left: column.left * keyWidth,
  width: column.width * keyWidth,
  ...(color && { background: color, boxShadow: `0 0 ${glow}px ${color}` }),
});

/** Where several tracks play a key, it has the average of their colours. */
function keyColors(activeNotes: FallingNotesKeyboardProps["activeNotes"]): ReadonlyMap<number, string> {
  const byPitch = Map.groupBy(activeNotes, ({ pitch }) => pitch);
  return new Map(
    [...byPitch].map(([pitch, notes]) => [
      pitch,
      averageColor(notes.map(({ colorIndex }) => getTrackColor(colorIndex))),
    ]),
  );
}

function averageColor(colors: readonly RgbColor[]): string {
  // Each group holds at least one colour, so the length is not zero here. Red values of 200 and
  // 100 average to 150.
  const channels = [0, 1, 2].map((channel) =>
    Math.round(colors.reduce((sum, color) => sum + color[channel]!, 0) / colors.length),
  );
  return `rgb(${channels.join(", ")})`;
}
