/*
 * Shows what is new in the running version, as a dialog with slides or as a toast that goes by
 * itself. On mount the host asks for the version and lets announceUpdate decide whether there is
 * news; a request from the menu goes through announceAgain instead. Both answers end in the same
 * state, whose kind chooses the component. Dismissing sets that state back to null, which takes
 * the component away.
 */
import { desktopBridge } from "@corvane/page/desktop";
import { Button, Icon, Modal, ModalBackdrop, ModalFooter, ModalPanel, ModalViewport } from "@corvane/page/ui";
import { useEffect, useState } from "react";
import { desktopAgentAdapter } from "../desktopAgentAdapter.ts";
import { type Announcement, announceAgain, announceUpdate, runningVersion } from "./whatsNew.ts";
import "./notices.css";

const TOAST_MS = 5000;

type Spotlight = Extract<Announcement, { kind: "spotlight" }>;
type Toast = Extract<Announcement, { kind: "toast" }>;

/** Tells of a new version once, and again whenever the menu asks for it. */
export function WhatsNewHost() {
  const [announcement, setAnnouncement] = useState<Announcement | null>(null);
  const dismiss = () => setAnnouncement(null);
  useEffect(() => {
    let isCurrent = true;
    // Asked once and shared: a request from the menu that comes before the answer waits for the
    // same promise.
    const version = runningVersion();
    // Drops what arrives after the unmount. A null changes nothing, so it can't take away an
    // announcement that already shows.
    const show = (found: Announcement | null) => isCurrent && found && setAnnouncement(found);
    // isCurrent is checked here too, because announceUpdate stores the version as seen: a host
    // already unmounted would use up the news without showing it. An empty version is unknown, and
    // then nothing is told or stored.
    version.then((text) => (text && isCurrent ? announceUpdate(text) : null)).then(show);
    const stop = desktopBridge()?.whatsNew.onOpen(() => {
      version.then((text) => (text ? announceAgain(text) : null)).then(show);
    });
    // Without a bridge there is no subscription, and stop is undefined.
    return () => {
      isCurrent = false;
      stop?.();
    };
  }, []);
  if (!announcement) return null;
  return announcement.kind === "spotlight" ? (
    <SpotlightDialog {...announcement} onDismiss={dismiss} />
  ) : (
    <WhatsNewToast {...announcement} onDismiss={dismiss} />
  );
}

function SpotlightDialog({ version, slides, changelogUrl, onDismiss }: Spotlight & { onDismiss: () => void }) {
  // The picture or video is keyed by its source, so a step to a slide with another source mounts a
  // new element instead of changing the one that plays.
  const [index, setIndex] = useState(0);
  // A slide is there for each index: buildAnnouncement makes a spotlight only of one slide or
  // more, Back shows only above 0, and on the last slide the main button dismisses instead of
  // stepping on. Three slides give 0 to 2.
  const { title, body, media } = slides[index]!;
  const isLast = index === slides.length - 1;
  return (
    <Modal open onClose={onDismiss} zIndex="overlay" aria-labelledby="whats-new-title">
      <ModalBackdrop />
      <ModalViewport>
        <ModalPanel size="lg" padded={false} className="whats-new" data-testid="whats-new-spotlight">
          {media.kind === "video" ? (
            <video key={media.src} src={media.src} aria-label={media.alt} autoPlay muted loop playsInline />
          ) : (
            <img key={media.src} src={media.src} alt={media.alt ?? ""} />
          )}
          <div className="whats-new-text">
            <p className="label">New in {version}</p>
            <h2 id="whats-new-title">{title}</h2>
            <p>{body}</p>
          </div>
          <ModalFooter>
            <Button
              variant="text"
              data-testid="whats-new-changelog"
              onClick={() => desktopAgentAdapter.openExternal(changelogUrl)}
            >
              See the changelog
            </Button>
            <span className="whats-new-steps" aria-hidden="true">
              {slides.length > 1 &&
                slides.map((slide, at) => <i key={slide.media.src + slide.title} data-current={at === index} />)}
            </span>
            {index > 0 && <Button onClick={() => setIndex(index - 1)}>Back</Button>}
            <Button
              variant="primary"
              data-testid={isLast ? "whats-new-dismiss" : "whats-new-next"}
              autoFocus
              onClick={() => (isLast ? onDismiss() : setIndex(index + 1))}
            >
              {isLast ? "Got it" : "Next"}
            </Button>
          </ModalFooter>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}

function WhatsNewToast({ version, highlights, releaseNotesUrl, onDismiss }: Toast & { onDismiss: () => void }) {
  const [isHovered, setHovered] = useState(false);
  // Without a dependency list this runs after every render, so each one clears the timer and
  // starts a new one with the current onDismiss. Hovering renders twice, on entering and on
  // leaving, and the toast then has its whole time again: left at 4 seconds, it goes at 9.
  useEffect(() => {
    if (isHovered) return undefined;
    const timer = setTimeout(onDismiss, TOAST_MS);
    return () => clearTimeout(timer);
  });
  return (
    <div
      role="status"
      className="agent-pop-in float whats-new-toast"
      data-testid="whats-new-toast"
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      <h2>Updated to {version}</h2>
      {highlights.length > 0 && (
        <ul>
          {highlights.map((highlight) => (
            <li key={highlight}>{highlight}</li>
          ))}
        </ul>
      )}
      <footer className="dialog-footer">
        {releaseNotesUrl && (
          <Button
            data-testid="whats-new-release-notes"
            onClick={() => desktopAgentAdapter.openExternal(releaseNotesUrl)}
          >
            Release notes
            <Icon name="arrow-up-right" size={14} className="after" />
          </Button>
        )}
        <Button variant="text" data-testid="whats-new-dismiss" onClick={onDismiss}>
          Dismiss
        </Button>
      </footer>
    </div>
  );
}
