import type { Timer } from "#platform/clock.ts";
import type { Visit } from "./visit.ts";

/** During a burst, messages are marked as read at this interval rather than one by one. */
const pause = 100;

/** While a chat is in sight: it is the open one, what the user can have seen is read, and what expires goes on time. */
export class Attention {
  #shown = false;
  #resting = false;
  #missed = false;
  #expiry: { at: number; timer: Timer } | undefined;

  constructor(private readonly visit: Visit) {}

  /** Call when the chat is visible and uncovered. Call the result when it no longer is. */
  show(): () => void {
    const { navigation, presence, program } = this.visit.app;
    const { accountId, id } = this.visit.conversation.contact;
    const ends = [
      this.visit.app.listen(() => this.#lookSoon()),
      program.platform.front.follow(() => this.#lookSoon()),
      program.platform.display.followCaptures(() => this.#noteCapture()),
    ];
    if (accountId) ends.push(presence.polls.followChat(accountId));
    this.#shown = true;
    navigation.openChatId = id;
    this.#lookSoon();
    return () => {
      for (const end of ends) end();
      this.#shown = false;
      if (navigation.openChatId === id) navigation.openChatId = undefined;
    };
  }

  #lookSoon(): void {
    this.#missed = this.#resting;
    if (this.#resting) return;
    this.#resting = true;
    this.visit.clock.after(pause, () => {
      this.#resting = false;
      if (this.#missed) this.#lookSoon();
    });
    // Deferred: the code that announced a new message is about to store the old unread count, which would overwrite
    // ours.
    queueMicrotask(() => this.#look());
  }

  #look(): void {
    const { app, conversation } = this.visit;
    // A chat that was deleted, or closed by the lock, is drawn for one more frame.
    if (!this.#shown || !app.conversations.has(conversation)) return;
    app.media.sending.showSendNotice();
    this.#awaitExpiry();
    if (!app.program.platform.front.inFront) return;
    this.#showScreenshotAlert();
    app.readMarks.markSeen(conversation);
    app.readMarks.markRead(conversation);
  }

  /** Sets a timer for the next expiry. The regular sweep could leave a ten-second message on screen for thirty. */
  #awaitExpiry(): void {
    const { app, clock, conversation } = this.visit;
    const soonest = conversation.messages.reduce(
      (first, { expiresAt }) => (expiresAt > 0 ? Math.min(first, expiresAt) : first),
      Infinity,
    );
    const at = app.connection.fromShared(soonest);
    if (at === Infinity || at === this.#expiry?.at) return;
    this.#expiry?.timer.stop();
    const sweep = () => app.aside("sweep_fail", app.disappearing.sweepExpiredMessages());
    this.#expiry = { at, timer: clock.at(at, sweep) };
  }

  #noteCapture(): void {
    const { app, conversation } = this.visit;
    if (!app.protection.shouldSecure(conversation)) return;
    app.aside("screenshot_alert_fail", app.protection.notifyPeerOfScreenshot(conversation));
    this.visit.snack("This chat is screenshot-protected — the sender is being told.");
  }

  #showScreenshotAlert(): void {
    const { contacts, protection, rows } = this.visit.app;
    const { contact } = this.visit.conversation;
    if (!rows.photographed.has(contact.id)) return;
    protection.clearScreenshotAlert(this.visit.conversation);
    this.visit.snack([
      "{0} may have screenshotted your protected message.",
      contacts.contactDisplay(contact),
    ]);
  }
}
