/*
 * Shows the tour as a dialog with one slide at a time. A single number, the step, picks the
 * picture, the slide that is visible, the mark in the row of steps and the labels of the buttons;
 * the buttons and the arrow keys move it. Skipping, the backdrop and the last button all end in
 * the same onClose, so the caller isn't told whether the tour was seen to its end.
 */
import { Button, Modal, ModalBackdrop, ModalCloseButton, ModalPanel, ModalViewport } from "@corvane/page/ui";
import { type KeyboardEvent, useState } from "react";
import { type TourPicture, WelcomeTourArt } from "./WelcomeTourArt.tsx";
import "./tour.css";

interface WelcomeTourSlide {
  /**
   * Also the React key of the slide and of its step mark, so no two slides may share a picture.
   */
  readonly art: TourPicture;
  readonly title: string;
  readonly body: string;
}

export const WELCOME_TOUR_SLIDES: readonly WelcomeTourSlide[] = [
  {
    art: "welcome",
    title: "Welcome to Corvane Studio",
    body: "A music studio with a collaborator built in. Here’s how to get your first project going. It takes about a minute.",
  },
  {
    art: "describe",
    title: "Describe what you want",
    body: "Type a musical direction in the chat. Corvane works inside your project, adding tracks, writing clips, and choosing sounds.",
  },
  {
    art: "listen",
    title: "Listen, then refine",
    body: "Play the result in context and select clips to see what changed. Ask for a narrower follow-up, or revert the run if the direction is wrong.",
  },
  {
    art: "edit",
    title: "Edit by hand anytime",
    body: "Open a clip to move notes, or a track’s Device view to shape its sound. Corvane picks up your edits on the next turn. You can also start from a blank project, a MIDI file, or a recording.",
  },
];

/**
 * An index, not a count: 3 for the four slides. The label for the steps adds the 1 again.
 */
const LAST = WELCOME_TOUR_SLIDES.length - 1;
/**
 * Only the heading of the current slide carries this id. The dialog's name so follows the step,
 * and the id is on the page just once although all slides are rendered.
 */
const TITLE_ID = "welcome-tour-title";

interface WelcomeTourProps {
  readonly isOpen: boolean;
  readonly onClose: () => void;
}

/**
 * OpenTour is mounted only while the tour is open, so its step is forgotten on closing and the
 * next showing begins with the first slide.
 */
export const WelcomeTour = ({ isOpen, onClose }: WelcomeTourProps) => (isOpen ? <OpenTour onClose={onClose} /> : null);

function OpenTour({ onClose }: Pick<WelcomeTourProps, "onClose">) {
  const [step, setStep] = useState(0);
  // The step stays within the slides: on the last, ArrowRight gives min(3, 4) = 3, and on the
  // first, ArrowLeft gives max(0, -1) = 0. Unlike the main button, the key doesn't close the tour
  // at its end.
  function onKeyDown({ key }: KeyboardEvent) {
    if (key === "ArrowRight") setStep(Math.min(LAST, step + 1));
    if (key === "ArrowLeft") setStep(Math.max(0, step - 1));
  }
  // The main button keeps its place in the tree from step to step, so it remains the same element
  // and keeps the focus: Enter alone leads through the tour.
  return (
    <Modal open onClose={onClose} aria-labelledby={TITLE_ID} onKeyDown={onKeyDown}>
      <ModalBackdrop onClose={onClose} />
      <ModalViewport>
        <ModalPanel size="lg" padded={false} className="tour">
          <WelcomeTourArt picture={WELCOME_TOUR_SLIDES[step]!.art} />
          <ModalCloseButton label="Skip tour" className="tour-skip" onClick={onClose} />
          {/* All lie over each other, so that the dialog is as high as the longest from the start. */}
          <div className="tour-slides">
            {WELCOME_TOUR_SLIDES.map(({ art, title, body }, index) => (
              <div key={art} aria-hidden={index !== step} data-current={index === step}>
                <h2 id={index === step ? TITLE_ID : undefined}>{title}</h2>
                <p>{body}</p>
              </div>
            ))}
          </div>
          <footer>
            <span role="img" className="tour-steps" aria-label={`Step ${step + 1} of ${LAST + 1}`}>
              {WELCOME_TOUR_SLIDES.map(({ art }, index) => (
                <i key={art} data-current={index === step} />
              ))}
            </span>
            {step > 0 && <Button onClick={() => setStep(step - 1)}>Back</Button>}
            <Button variant="primary" autoFocus onClick={() => (step === LAST ? onClose() : setStep(step + 1))}>
              {step === 0 ? "Show me around" : step === LAST ? "Start creating" : "Next"}
            </Button>
          </footer>
        </ModalPanel>
      </ModalViewport>
    </Modal>
  );
}
