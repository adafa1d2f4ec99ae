/*
 * Looks up a ticket by the code that somebody types, and shows it with its replies. A refusal from
 * `ask` ends the handler early, and `attempt`, behind `onSubmit`, tells it in words.
 */
import { byId, made, onSubmit, timeOf } from "./page.ts";
import { PageService } from "./page-service.ts";

interface Ticket {
  readonly at: number;
  readonly title: string;
  readonly body: string;
  readonly replies: readonly { readonly at: number; readonly text: string }[];
}

const noTicket = "No ticket has this code. Compare it with the one that you saved.";
const service = new PageService("/api/board", { not_found: noTicket, bad_request: noTicket });

onSubmit(byId<HTMLFormElement>("find"), async (fields) => {
  const place = byId("ticket");
  // Emptied before asking, so a failed search doesn't leave the previous ticket standing below its
  // notice.
  place.replaceChildren();
  // The code never stands in an address, which browsers and proxies keep.
  const { at, body, replies, title } = await service.ask<Ticket>("POST", "/ticket", { code: codeIn(fields) });
  place.replaceChildren(
    made("h2", {}, title),
    ...written(`You wrote on ${timeOf(at)}`, body),
    ...replies.flatMap((reply) => written(`Reply of ${timeOf(reply.at)}`, reply.text)),
    ...(replies.length === 0 ? [made("p", {}, "Nobody has replied yet. Look again in a few days.")] : []),
  );
});

/** However somebody has typed it. */
function codeIn(fields: FormData): string {
  // "ab12 cd34-e" becomes "AB12CD34E" here, and "AB12-CD34-E" below.
  const signs = String(fields.get("code"))
    .toUpperCase()
    .replace(/[^0-9A-Z]/g, "");
  // With no letter or digit left, `match` gives null and the code is empty.
  return signs.match(/.{1,4}/g)?.join("-") ?? "";
}

function written(when: string, text: string): HTMLElement[] {
  return [made("p", { className: "quiet" }, when), made("p", { className: "written" }, text)];
}
