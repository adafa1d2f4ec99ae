import { Answer, type Calls } from "../server/calls.ts";
import look from "./plain-page.css?raw";

interface PlainPage {
  /** It may name its own script and the common look, and nothing else. */
  readonly html: string;
  readonly script: string;
}

/** What the page does stays between it and this relay, and no other page can put it in a frame. */
const policy = [
  "default-src 'none'",
  "script-src 'self'",
  "style-src 'self'",
  "img-src data:",
  "connect-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join("; ");

/**
 * Serves a page of the relay's own for people with a browser, and its script below the same name:
 *
 *     pageCalls("/business.html", "/business.js", { html, script })
 */
export function pageCalls(path: string, scriptPath: string, { html, script }: PlainPage): Calls {
  return {
    [`GET ${path}`]: () => file("text/html", html),
    [`GET ${scriptPath}`]: () => file("text/javascript", script),
    "GET /plain-page.css": () => file("text/css", look),
  };
}

function file(type: string, text: string): Answer {
  return new Answer(200, [Buffer.from(text)], {
    "content-type": `${type}; charset=utf-8`,
    "content-security-policy": policy,
    "cross-origin-opener-policy": "same-origin",
    "cross-origin-resource-policy": "same-origin",
    "referrer-policy": "no-referrer",
    "x-content-type-options": "nosniff",
    "cache-control": "no-cache",
  });
}
