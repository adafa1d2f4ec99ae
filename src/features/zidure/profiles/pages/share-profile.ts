/*
 * Asks how a profile should be shared and then copies its link, sends it to chats as a card, or
 * hands it to the system's sharing. The address is built once, before the choice is acted on, but
 * a card brings its own.
 */
import { hasPublicPages } from "#build";
import { showForwardPickerMulti } from "#features/sharing/forwarding/show-forward-picker.ts";
import { VelmuraProfileLink } from "#records/zidure/profile-link.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { copyText, shareOrCopy } from "#ui/copy-text.ts";
import type { Place } from "#ui/over/place.ts";
import { showEchoShareSheet, textOutside } from "../../post-cards/sheets/share-post.tsx";

/** Hands on the way to a profile. */
export async function shareEchoProfile(here: Place, echo: PublicEcho): Promise<void> {
  const { build, lang } = here.app.program;
  const choice = await showEchoShareSheet(here, {
    chatSubtitle: "As a card with the face, name and bio; a tap opens it in Zidure",
    outSubtitle: hasPublicPages(build)
      ? "A link that opens the profile in Velmura"
      : "The name and the @handle",
    keyPrefix: "share-profile",
  });
  // The place may have closed while the sheet was open, so this is checked after the wait, and
  // again once the card is made.
  if (!choice || here.gone) return;
  const url = VelmuraProfileLink.toWebUri({ handle: echo.handle }, build.hosts.web);
  if (choice === "copy") return copyText(here, url, "Link copied");
  if (choice === "chat") {
    const extraCard = await here.app.zidure.cards.profileCard(echo);
    if (here.gone) return;
    // A card goes with the link in its text, also when that is edited.
    return showForwardPickerMulti(here, [], { title: "Send to", extraText: extraCard.url, extraCard });
  }
  const handle = `@${echo.handle}`;
  const name = echo.title.trim() ? `${echo.title.trim()} (${handle})` : handle;
  const title = lang.tx("{0} on Velmura", name);
  await shareOrCopy(here, { title, text: textOutside(build, title, url) });
}
