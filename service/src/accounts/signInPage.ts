/*
 * Answers a request with one self-contained HTML page on which the user allows a sign-in, by a
 * one-time key or by a password. The server only fills in a nonce and the facts; the rest happens
 * in the page's script. On submit the script posts the key or the password under the handshake's
 * id, and once that is accepted it asks about once a second whether the studio has taken the
 * sign-in. A final outcome replaces the heading and the text and removes the form, while a refused
 * or failed request leaves the form there for another try.
 */
import type { ServerResponse } from "node:http";
import { TYPEFACE } from "../site/typeface.ts";
import { newSecret } from "./secrets.ts";

/**
 * The whole object is written into the page as JSON, so a field added here can be read in the
 * page's source. The script takes the fields out by these names, and a renamed one would be
 * undefined there without a type error.
 */
interface SignInFacts {
  readonly handshakeId: string;
  /**
   * Counts only when the page was opened without a key: true shows the password field, false ends
   * the page with the hint to sign in from the studio. With a key the field stays hidden and also
   * disabled, because an enabled `required` field that is empty would keep the form from being
   * submitted.
   */
  readonly takesPassword: boolean;
  /** Null when nobody waits for this sign-in any more. */
  readonly begunAt: number | null;
}

/**
 * Where the user allows a studio to sign in. The one-time key stands in the address's fragment, which no browser sends
 * along; the page takes it out of the history at once. The page sets no cookie: those would go to every server here.
 */
export function sendSignInPage(response: ServerResponse, facts: SignInFacts): void {
  // Made anew for each response. The same value has to stand in the policy header and on the style
  // and script tags, or the browser drops both and the form does nothing.
  const nonce = newSecret();
  // Whatever the policy doesn't name falls under `default-src 'none'`, so a new image or a font
  // from a file needs its own directive. `connect-src 'self'` lets the script's fetch calls
  // through. `form-action 'none'` doesn't hinder the form, since its submit handler prevents the
  // browser's own submission.
  response.writeHead(200, {
    "Content-Type": "text/html; charset=utf-8",
    "Cache-Control": "no-store",
    "Referrer-Policy": "no-referrer",
    "X-Content-Type-Options": "nosniff",
    "Content-Security-Policy": `default-src 'none'; style-src 'nonce-${nonce}'; script-src 'nonce-${nonce}'; connect-src 'self'; form-action 'none'; base-uri 'none'; frame-ancestors 'none'`,
  });
  // JSON is also a JavaScript expression, so the script destructures the facts without parsing
  // them. A `begunAt` of null arrives as null and leads to the ended state.
  response.end(pageText(nonce, JSON.stringify(facts)));
}

/**
 * The script's order matters: the key is read before `replaceState`, which drops the fragment that
 * holds it. `end` may be called above its definition because function declarations are hoisted.
 * `isTaken` asks at most 20 times with a second's pause after each no, so it gives up after some
 * 20 seconds plus the time of the requests.
 */
const pageText = (nonce: string, facts: string) => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Sign in to Corvane Studio</title>
<style nonce="${nonce}">${TYPEFACE}
  :root { color-scheme: light dark; --ink: light-dark(#1b1b1b, #f4f4f2); --ground: light-dark(#ebebe9, #11100f);
    --card: light-dark(#fff, #1d1c1a); --text-2: color-mix(in srgb, var(--ink) 78%, transparent); }
  body { margin: 0 auto; padding: 29vh 16px 16px; max-width: 340px; text-align: center; background: var(--ground);
    color: var(--text-2); font: 13px/20px "Helvetica Neue", Helvetica, Arial, "Liberation Sans", sans-serif; }
  svg { height: 40px; fill: var(--ink); }
  h1 { font-size: 20px; line-height: 28px; font-weight: 600; margin: 16px 0 4px; color: var(--ink); }
  p { margin: 0; }
  dl { margin: 24px 0 12px; padding: 4px 0; border-radius: 10px; background: var(--card); text-align: left; }
  dl > div { display: flex; padding: 4px 12px; }
  dt { flex: none; width: 88px; }
  dd { margin: 0; color: var(--ink); }
  form { display: grid; gap: 12px; margin: 0; }
  button, input { box-sizing: border-box; width: 100%; height: 28px; border-radius: 6px; font: inherit; padding: 0 12px; }
  button { border: 0; background: var(--ink); color: var(--ground); }
  button:disabled { opacity: 0.5; }
  input { border: 1px solid; background: none; color: var(--ink); }
  :focus-visible { outline: 2px solid; outline-offset: 2px; }
</style>
<svg viewBox="0 0 63 84" aria-hidden="true"><path d="M51.5 18.5a30 30 0 1 0 0 47a4.8 4.8 0 0 0 -6 -7.6a20.4 20.4 0 1 1 0 -31.8a4.8 4.8 0 0 0 6 -7.6z"/><circle cx="52.7" cy="42" r="7.6"/></svg>
<main>
<h1>Allow this computer?</h1>
<p id="text" role="status">It will be able to open and change your projects. Allow it if you have just begun to sign in there.</p>
<form id="form">
  <dl>
    <div><dt>Program</dt><dd>Corvane Studio</dd></div>
    <div><dt>Asked</dt><dd id="asked"></dd></div>
  </dl>
  <input id="password" type="password" aria-label="Password" placeholder="Password" autocomplete="off" required hidden disabled>
  <button id="allow">Allow this computer</button>
  <p>Not you? Close this page, and nothing happens.</p>
</form>
</main>
<script nonce="${nonce}">
  const { handshakeId, takesPassword, begunAt } = ${facts};
  const [text, form, password, allow] = ["text", "form", "password", "allow"].map((id) => document.getElementById(id));
  const key = new URLSearchParams(location.hash.slice(1)).get("key");
  history.replaceState(null, "", location.pathname);
  const asksPassword = !key && takesPassword;
  password.hidden = password.disabled = !asksPassword;
  document.getElementById("asked").textContent = new Date(begunAt).toLocaleTimeString([], { timeStyle: "short" });
  if (!begunAt) end("This sign-in has ended", "If the studio still asks you to sign in, begin again there.");
  else if (!key && !takesPassword) end("Sign in from the studio", "This page opens by itself when you sign in there.");
  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    allow.disabled = true;
    try {
      const answer = await fetch("/desktop-login/" + handshakeId, {
        method: "POST",
        headers: { "Content-Type": "application/json" },
        body: JSON.stringify(asksPassword ? { password: password.value } : { key }),
      });
      if (answer.ok) {
        text.textContent = "Waiting for the studio…";
        if (!(await isTaken())) return end("Nobody is signed in", "The studio waits for this no more. Please begin again there.");
        return end("Corvane Studio is signed in", "You are signed in. You can close this page and go back to the studio.");
      }
      text.textContent = (await answer.json()).error;
    } catch {
      text.textContent = "The service can't be reached. Is the studio still running?";
    }
    allow.disabled = false;
  });
  // A studio that has given up, or begun anew, says so to nobody. One that waits asks every few seconds.
  async function isTaken() {
    for (let second = 0; second < 20; second++) {
      const answer = await fetch("/desktop-login/" + handshakeId + "/taken");
      if ((await answer.json()).isTaken) return true;
      await new Promise((resolve) => setTimeout(resolve, 1000));
    }
    return false;
  }
  function end(heading, message) {
    document.querySelector("h1").textContent = heading;
    text.textContent = message;
    form.remove();
  }
</script>
`;
