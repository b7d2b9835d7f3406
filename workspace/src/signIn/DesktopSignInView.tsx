/*
 * Shows the sign-in window for one phase of the handshake and keeps no state of its own. Early
 * returns pick the screen, and the phases without a branch, idle and cancelled, fall through to
 * the start screen at the end. Clicks that concern the handshake go back to the owner through the
 * callbacks, while the support and sign-up links go out through the adapter and leave the phase as
 * it is.
 */
import type { PlatformAdapter } from "@corvane/page/session";
import { Button, Icon, Spinner } from "@corvane/page/ui";
import type { ReactNode } from "react";
import type { DesktopLoginHandshakeState } from "./desktopLoginHandshake.ts";
import { Gate } from "./Gate.tsx";
import { SIGN_UP_URL, SUPPORT_URL } from "./outsideAddresses.ts";
import "./signIn.css";

const SIGN_IN = "Sign in to Corvane";
const BROWSER_OPENS = "We'll open your browser to confirm it's you.";
const KEEP_OPEN = "Keep this window open while we finish connecting.";

interface DesktopSignInViewProps {
  readonly state: Pick<DesktopLoginHandshakeState, "phase" | "confirmUrl" | "error">;
  readonly onStart: () => void;
  /**
   * Offered only while waiting, by a button that is disabled without a confirmUrl. The owner
   * relies on that and uses the address unchecked.
   */
  readonly onOpenAgain: () => void;
  /**
   * Called from the waiting screen as well as the error screen, so it has to cope with a handshake
   * that is still running.
   */
  readonly onRetry: () => void;
  readonly onCancel: () => void;
  readonly adapter: Pick<PlatformAdapter, "openExternal">;
}

export function DesktopSignInView({ state, onStart, onOpenAgain, onRetry, onCancel, adapter }: DesktopSignInViewProps) {
  const { phase, confirmUrl, error } = state;
  // An error thrown while opening is logged and goes no further, so a failed help link doesn't
  // disturb a sign-in under way.
  const open = (address: string, onFailure: string) => {
    try {
      adapter.openExternal(address);
    } catch (failure) {
      console.warn(onFailure, failure);
    }
  };
  const footer = (
    <>
      Need help?
      <LinkButton onClick={() => open(SUPPORT_URL, "[desktop-handshake] Failed to open support URL:")}>
        Contact support
      </LinkButton>
    </>
  );

  if (phase === "starting" || phase === "verifying") {
    return (
      <Gate title={SIGN_IN} text={BROWSER_OPENS} footer={footer}>
        <Status>{phase === "starting" ? "Preparing sign-in link…" : "Finishing sign-in…"}</Status>
        <p className="label">{KEEP_OPEN}</p>
      </Gate>
    );
  }
  // Cancel leads back to the start screen, because the cancelled phase has no branch here.
  if (phase === "waiting") {
    const text = "Finish signing in in your browser. This window updates on its own.";
    return (
      <Gate title={SIGN_IN} text={text} footer={footer}>
        <Status>Waiting for your browser…</Status>
        <Button disabled={!confirmUrl} onClick={onOpenAgain}>
          Open browser again
        </Button>
        <div className="sign-in-pair">
          <Button variant="ghost" onClick={onRetry}>
            Start over
          </Button>
          <Button variant="text" onClick={onCancel}>
            Cancel
          </Button>
        </div>
      </Gate>
    );
  }
  if (phase === "success") {
    return (
      <Gate title="You're signed in" text="Loading your workspace…" footer={footer}>
        <p className="sign-in-line label">
          Not redirected?
          <LinkButton onClick={() => location.reload()}>Refresh</LinkButton>
        </p>
      </Gate>
    );
  }
  // An empty error text gets the general sentence just as null does, hence || and not ??.
  if (phase === "error") {
    return (
      <Gate title={SIGN_IN} footer={footer}>
        <div role="alert" className="sign-in-error">
          <Icon name="circle-alert" />
          {error || "Something went wrong. Please try again."}
        </div>
        <Button onClick={onRetry}>Start over</Button>
      </Gate>
    );
  }
  return (
    <Gate title={SIGN_IN} text={BROWSER_OPENS} footer={footer}>
      <Button variant="primary" onClick={onStart}>
        Sign in with browser
        <Icon name="arrow-up-right" size={14} className="after" />
      </Button>
      <p className="sign-in-line label">
        No account?
        <LinkButton onClick={() => open(SIGN_UP_URL, "[desktop-handshake] Failed to open signup URL:")}>
          Create one
        </LinkButton>
      </p>
    </Gate>
  );
}

const Status = ({ children }: { children: ReactNode }) => (
  <div role="status" className="sign-in-status">
    <Spinner />
    {children}
  </div>
);

const LinkButton = ({ children, onClick }: { children: ReactNode; onClick: () => void }) => (
  <button type="button" className="link" onClick={onClick}>
    {children}
  </button>
);
