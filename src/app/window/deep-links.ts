import { Family } from "#core/family.ts";
import { Serial } from "#core/serial.ts";
import { inviteUri, parseInvite, type VelmuraInvite } from "#features/people/invites/invite-link.ts";
import { openPostLink } from "#features/zidure/post-cards/open-post-link.ts";
import { openProfileLink } from "#features/zidure/profiles/open-profile-link.ts";
import { EchoKey } from "#records/zidure/echo-key.ts";
import { VelmuraPostLink } from "#records/zidure/post-link.ts";
import { VelmuraProfileLink } from "#records/zidure/profile-link.ts";
import { signedOut } from "#storage/account-slots.ts";
import type { Words } from "#ui/language/lang.ts";
import type { SnackKind } from "#ui/over/notices/snacks.ts";
import { Place } from "#ui/over/place.ts";

/** This link only says that something waits. Whatever else it names is ignored, so that no link can name a file. */
const shareLink = /^velmura:\/\/share\b/i;
/** From the cards of the user's address book. */
const bookLink = /^velmura:\/\/open\/?\?(.*)/i;
/** Links to the public side, which lead there also when they can't be read. */
const otherLinks = /^velmura:\/\/(echo|post)\b/i;

/** Where a link leads: one of these. */
interface Destination {
  book?: URLSearchParams;
  invite?: VelmuraInvite | undefined;
  post?: VelmuraPostLink | undefined;
  profile?: VelmuraProfileLink | undefined;
  varo?: EchoKey | undefined;
}

/** Takes links that the user opened in another program. */
export class DeepLinks extends Family {
  /** Of two clicks on one invite, the second finds the chat that the first has made. */
  readonly #invites = new Serial();

  /** Takes a link that came before this account was opened. */
  override load(): void {
    this.app.aside("link_fail", this.#takeKept());
  }

  /** Hands a waiting invite on: somebody who was invited has turned to another account before there was one here. */
  override stop(): void {
    const { onboarding, program } = this.app;
    if (onboarding.pendingInvite) program.keepLink(inviteUri(onboarding.pendingInvite));
  }

  /** For the window, once it is there. */
  async initDeepLinks(): Promise<void> {
    const { program } = this.app;
    await program.platform.deepLinks.follow(async (link) => {
      // By then the real account has a new application.
      await program.quietSwitch.whenReal();
      await program.app.aside("link_fail", program.app.deepLinks.handleUri(link));
    });
  }

  /** Waits for an account and its chats; of several links that wait, only the last one counts. */
  async handleUri(link: string): Promise<void> {
    if (shareLink.test(link)) return this.app.sharing.shareIn.pollShareIn();
    if (!this.#read(link)) return;
    this.app.program.keepLink(link);
    await this.#takeKept();
  }

  /** Takes the link with which the program was opened. At the account chooser nobody can take it, and the quiet session must not. */
  async #takeKept(): Promise<void> {
    const { ended, program, quiet, slot, storeBoot } = this.app;
    if (slot === signedOut || quiet.decoyActive) return;
    await this.app.until(() => storeBoot.storeSettled || ended.aborted);
    const opened = ended.aborted ? undefined : program.takeLink();
    const { book, invite, post, profile, varo } = (opened && this.#read(opened.link)) || {};
    if (opened && book) await this.app.discovery.links.onOpen(book, opened.at);
    if (invite) await this.#invites.run(() => this.#accept(invite));
    if (varo) await this.#follow(varo);
    if (post) this.#open((here) => openPostLink(here, post));
    if (profile) this.#open((here) => openProfileLink(here, profile));
  }

  /** Nothing when it leads nowhere here. */
  #read(link: string): Destination | undefined {
    const book = bookLink.exec(link);
    if (book) return { book: new URLSearchParams(book[1]) };
    const host = this.app.program.build.hosts.web;
    const post = VelmuraPostLink.tryParse(link, host);
    const profile = VelmuraProfileLink.tryParse(link, host);
    const varo = EchoKey.tryParse(link);
    const invite = post || profile || otherLinks.test(link) ? undefined : parseInvite(link);
    return post || profile || varo || invite ? { invite, post, profile, varo } : undefined;
  }

  async #follow(key: EchoKey): Promise<void> {
    const { onboarding, zidure } = this.app;
    if (!onboarding.onboarded)
      return this.#showNotice("info", "Set up Velmura first, then tap the invite key again.");
    const problem = await zidure.privateVaros.attuneWithKey(key);
    if (problem) this.#showNotice("error", problem);
    else
      this.#showNotice("success", [
        "Following {0} — it appears in Zidure once the Conductor's device answers.",
        `:::${key.hd}`,
      ]);
  }

  /** Doesn't wait, since the page may stay open for hours and further links come meanwhile. */
  #open(page: (here: Place) => Promise<void>): void {
    if (this.app.onboarding.onboarded) this.app.aside("link_fail", page(new Place(this.app)));
    else this.#showNotice("info", "Set up Velmura first, then tap the link again.");
  }

  async #accept(invite: VelmuraInvite): Promise<void> {
    const { contacts, onboarding, relayAccountId } = this.app;
    const { accountId, handle } = invite;
    if (!onboarding.onboarded) {
      onboarding.pendingInvite = invite;
    } else if (accountId === relayAccountId || accountId === onboarding.anonId) {
      this.#showNotice("info", "That's your own invite link — share it with a friend instead.");
    } else if (contacts.hasContact(accountId)) {
      if (handle) this.#showNotice("info", ["You already have a chat with :{0}.", handle]);
      else this.#showNotice("info", "You already have a chat with this contact.");
    } else {
      const problem = await contacts.addContactFromInvite(invite);
      if (problem) this.#showNotice("error", problem);
      else if (handle) this.#showNotice("success", ["Added :{0} — say hello", handle]);
      else this.#showNotice("success", "Added this contact — say hello");
    }
  }

  #showNotice(kind: SnackKind, message: Words): void {
    this.app.snacks.showVelmuraSnack(message, { kind });
  }
}
