/*
 * Holds the user manual and builds its page once, when the module is loaded. The sections give a
 * title and a piece of HTML each, in the order in which the page shows them. MANUAL goes through
 * that list twice, for the entries of the contents and for the headings with their texts, and
 * takes the ids from idOf both times, so each entry leads to its heading. The key names and the
 * drawing are put in while the list is being made, so a request finds finished text. Nothing here
 * escapes the texts: they're markup already.
 */
import { drawArrangement } from "./drawArrangement.ts";
import type { SitePage } from "./sitePage.ts";

/**
 * Each name gets a kbd element of its own, with nothing between them: keys("Ctrl", "N") shows
 * Ctrl/⌘ and N side by side. Only the exact name "Ctrl" is turned into the label for both kinds of
 * keyboard. As a constant, this has to stand above SECTIONS, whose texts call it at once.
 */
const keys = (...names: string[]): string =>
  names.map((name) => `<kbd>${name === "Ctrl" ? "Ctrl/⌘" : name}</kbd>`).join("");

/**
 * A new entry here is enough to show up in the contents too. A title is also the source of its
 * heading's id: renaming it breaks links to the old one, and two equal titles would share an id,
 * of which a browser finds the first. The texts are template strings, so a backslash is written
 * twice, as in the path for Windows. They bring their own paragraphs, since the page puts a text
 * right behind its heading.
 */
const SECTIONS: readonly { readonly title: string; readonly text: string }[] = [
  {
    title: "Begin",
    text: `<p>Choose <b>New Project</b> in the File menu, or press ${keys("Ctrl", "N")}. A new project has one track;
      <b>New track</b> adds more. The three dots beside a track’s name rename, copy or delete it. Everything is saved as you
      make it, so there is no Save. To come back to a project, double-click its name in the sidebar.</p>`,
  },
  {
    title: "Write notes",
    text: `<p>Double-click in a track’s lane to make a clip. Choose <b>Draw</b> in the editor below and click where a note
      should be. With <b>Select</b>, drag a note to move it, and its end to change its length.</p>
      <figure>${drawArrangement()}<figcaption>The outline shows which clip you are editing. Its track’s colour runs through
      notes, effects and mixer.</figcaption></figure>`,
  },
  {
    title: "Copy and undo",
    text: `<p>${keys("Ctrl", "D")} copies what is selected to the place right after it, where a clip’s copy replaces what
      is there. To take it elsewhere, press ${keys("Ctrl", "C")}, click where it should go, in a track’s lane or among the
      notes, and press ${keys("Ctrl", "V")}. ${keys("Ctrl", "Z")} takes back your last step, and only yours: what the agent
      has done since stays. Once you have opened another project or closed the studio, your steps can’t be taken back: to
      keep a version, choose <b>Duplicate</b> in the project’s menu in the sidebar.</p>
      <p>To select several clips, hold ${keys("Shift")} and click each of them. Drag one, and all come along: so you make
      room for another verse.</p>`,
  },
  {
    title: "Play and loop",
    text: `<p>${keys("Space")} plays and stops. To play or record from another place, click a clip there, or the narrow
      strip below the bar numbers. The band above the bars is the loop: drag its ends to choose what repeats. The button
      with the two arrows turns it on and off.</p>`,
  },
  {
    title: "Zoom",
    text: `<p>Hold ${keys("Ctrl")} and turn the wheel over the notes or the tracks to see more of the song, or more of a
      bar.</p>`,
  },
  {
    title: "Sounds and effects",
    text: `<p>The name below a track’s name is its sound: click it to choose another. <b>Device</b> shows what it is made
      of, and <b>Add effect</b> puts an effect behind it.</p>`,
  },
  {
    title: "Record",
    text: `<p>Press the <b>R</b> of a track, then the round button at the top. An audio track records sound, such as a voice
      or a guitar, from the input that is chosen in Settings, Recording: <b>New track</b> adds one. Any other track records
      notes, from a MIDI keyboard or your letter keys.</p>
      <p>You don’t hear your voice or guitar through the studio while you record it: switch on the direct monitoring of
      your sound card.</p>
      <p>${keys("A")} to ${keys("L")} are the white keys of a piano, and the row above has the black ones. ${keys("Z")} takes
      them an octave down, ${keys("X")} up. For drums, press ${keys("Z")} once: then ${keys("A")} is the kick, and
      ${keys("S")} the snare.</p>`,
  },
  {
    title: "Bring in files",
    text: `<p>Drop sound and MIDI files on the tracks. In a project without clips, a MIDI file also sets the tempo. Sound
      files that are dropped together play one after another: hold ${keys("Ctrl")} to give each a track of its own, as the
      stems of a song need it.</p>`,
  },
  {
    title: "Mix",
    text: `<p><b>Mix</b> shows a strip for each track: its level, its place between left and right, <b>M</b> to silence it
      and <b>S</b> to hear it alone. The strip at the right is the whole song.</p>`,
  },
  {
    title: "Automation",
    text: `<p>Let a value change as the song plays: press the button with the line in the track’s header, then <b>Add
      automation</b>. Double-click in the lane to add points, and drag them. <b>Write</b> records what you move by hand while
      the song plays. Without it, moving a control switches its automation off: press <b>Disabled</b> beside its lane to
      have it back.</p>
      <p>It belongs to the track: when you move clips, such as to make room for a bridge, move its points too.</p>`,
  },
  {
    title: "Ask the agent",
    text: `<p>The agent needs a model. Open <b>Settings, Models, Manage</b> and save a key of OpenAI, Anthropic or Google;
      the switch beside it shows whether it is used. Then write in the chat what you want to hear. <b>Changes</b>, at the
      top, shows what the agent has done and takes it back.</p>`,
  },
  {
    title: "Export",
    text: `<p><b>Export</b>, above the tracks, writes the song as a mix, as stems or as MIDI.</p>
      <p>All keys stand on the page <a href="/docs/shortcuts">Keyboard shortcuts</a>.</p>`,
  },
  {
    title: "Back up",
    text: `<p>What is published to a service on this computer is lost with the computer. Ask the agent for a
      <b>project bundle</b>, and keep that file elsewhere: <b>Import Project…</b> in the File menu reads it.</p>
      <p>Without the agent, close the studio and copy its data folder, which holds all of your projects. It is
      <code>~/.local/share/corvane-studio</code> on Linux, <code>~/Library/Application Support/Corvane Studio</code> on
      macOS, and <code>%APPDATA%\\Corvane Studio</code> on Windows. Put the
      copy in its place, and they are back.</p>`,
  },
  {
    title: "Sign in again",
    text: `<p>After you have signed out, press <b>Sign in with browser</b> in the studio, and <b>Allow this computer</b> on
      the page that opens. Your projects are still there.</p>`,
  },
];

/**
 * "Bring in files" becomes "bring-in-files". Only spaces and capitals are changed, so any other
 * sign in a title goes into the id and the link as it is: a double quotation mark would end the
 * attribute.
 */
const idOf = (title: string): string => title.toLowerCase().replaceAll(" ", "-");

/**
 * One object for all requests, so nothing may change it. The page's main heading isn't in the
 * content, because sendPage makes it from the title; the headings of the sections are, since the
 * list of sections only fills the contents.
 */
export const MANUAL: SitePage = {
  title: "User manual",
  sections: SECTIONS.map(({ title }) => ({ id: idOf(title), title })),
  content: `<p>From an empty project to a finished song, in the order in which you need it.</p>
    ${SECTIONS.map(({ title, text }) => `<h2 id="${idOf(title)}">${title}</h2>${text}`).join("")}`,
};
