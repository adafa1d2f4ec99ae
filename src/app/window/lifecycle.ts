import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import type { Timer } from "#platform/clock.ts";

/** By then the relay has brought what was said about calls meanwhile. */
const gossipAfter = 6000;

/** The window has the focus, is visible without it, or is hidden. */
type WindowState = "resumed" | "inactive" | "paused";

/** Follows the window from the front to the background and back. */
export class Lifecycle extends Family {
  /** Nobody can see the window. */
  inBackground = false;
  /** It was hidden since it had the focus last, and has to catch up. */
  #wasAway = false;
  #last: { state: WindowState; at: number } | undefined;
  /** How many fields hold something that is kept nowhere else. */
  #fields = 0;

  /** Something that was sent isn't on the disk yet, or a call is being recorded. */
  get isSending(): boolean {
    const { calls, flashes, media } = this.app;
    return calls.recorder.isBusy || flashes.posting.isBusy || media.handovers.isBusy;
  }

  /** That, or a field holds something that is kept nowhere else. */
  get holdsUnkept(): boolean {
    return this.isSending || this.#fields > 0;
  }

  /** That, or a file is being uploaded, which goes on in the next window only. The browser asks before it closes this one. */
  get isNeeded(): boolean {
    return this.holdsUnkept || this.app.media.uploads.isUploading;
  }

  /** Whether a call rings, or the user is in one. */
  get hasCall(): boolean {
    const { engine, groupRing, live } = this.app.calls;
    return engine.phase !== "idle" || Boolean(live || groupRing.ringing);
  }

  /** Settles once a restart would neither cut off a call nor anything that is being sent. */
  async whenFree(): Promise<void> {
    const { ended } = this.app;
    await this.app.until(() => ended.aborted || !(this.hasCall || this.isSending));
  }

  /** For such a field, until the function that it gives is called. */
  holdField(): () => void {
    this.#fields++;
    this.app.changed();
    return () => {
      this.#fields--;
      this.app.changed();
    };
  }

  /** Starts following the window. Returns a function that stops it. */
  follow(): () => void {
    const { front } = this.app.program.platform;
    const look = () => this.#note(front.inFront ? "resumed" : front.visible ? "inactive" : "paused");
    look();
    const ends = [front.follow(look), this.#announceMinutes()];
    return () => {
      for (const end of ends) end();
    };
  }

  /** Announces each full minute, so that labels such as "Today" and reminders are kept up to date. */
  #announceMinutes(): () => void {
    const { app } = this;
    const next = (): Timer =>
      app.clock.after(minute - (app.clock.now() % minute), () => {
        timer = next();
        app.changed();
      });
    let timer = next();
    return () => timer.stop();
  }

  #note(state: WindowState): void {
    const { clock, ended, log } = this.app;
    const last = this.#last;
    if (state === last?.state || ended.aborted) return;
    const at = clock.now();
    this.#last = { state, at };
    log("lifecycle", state, last && { after_s: Math.trunc((at - last.at) / 1000), was: last.state });
    this.app.calls.ring.followWindow();
    if (state === "resumed") this.onAppResumed();
    if (state === "inactive") this.#setBackground(false);
    if (state === "paused") this.onAppPaused();
    this.app.presence.setInForeground(state !== "paused");
    this.app.changed();
  }

  #setBackground(on: boolean): void {
    this.inBackground = on;
    this.app.connection.applyBackground();
  }

  onAppPaused(): void {
    this.#wasAway = true;
    this.#setBackground(true);
    // This is the last event that a closing window gets. A deletion that can still be undone must be committed now.
    this.app.aside("delete_fail", this.app.messages.commitPendingDelete());
    this.app.sharing.shareIn.offerAgain();
    this.app.backups.schedule.backupTickNow();
  }

  onAppResumed(): void {
    const { accountPin, accounts, biometrics, connection, disappearing } = this.app;
    const { notices, onboarding, outbox, start } = this.app;
    const wasAway = this.#wasAway;
    this.#wasAway = false;
    this.#setBackground(false);
    notices.onAppResumed();
    // A window may stay open for weeks, and the battery doesn't.
    this.app.aside("power_info_fail", this.app.power.refreshPowerInfo("resume"));
    // The user may have been in the system's settings, to have it learn their finger.
    void biometrics.isAvailable();
    this.app.sharing.shareIn.pollShareIn();
    this.app.aside("region_retry_fail", onboarding.retryRegion());
    // The page that says so has no button.
    if (accounts.betaFullCap !== undefined) this.app.aside("connect_fail", connection.connectChannel());
    void this.app.lost.lostWhileLocked("resume_locked");
    if (!start.isClosed) {
      this.app.aside("sweep_fail", disappearing.sweepExpiredMessages());
      // A connection may stand for hours, so what has failed is tried again now, and not only at the next join.
      outbox.wake();
      this.app.media.transfers.scheduleTransferRetry({ now: true });
      this.app.aside("link_type_fail", this.app.media.link.onAppResumed());
      this.app.backups.schedule.backupTickNow();
    }
    // A window that stayed visible has missed nothing.
    if (!wasAway) return;
    this.app.aside("ac_refresh_fail", accountPin.refreshAccountControl("resume"));
    this.app.aside("reset_refresh_fail", accountPin.refreshResetWait());
    if (!start.isClosed) this.#catchUp();
  }

  #catchUp(): void {
    const { calls, clock, devices, identity, connection, log, redrive, relayChannel, settings, zidure } =
      this.app;
    clock.after(gossipAfter, () => calls.group.verifyAllGossip());
    if (!settings.connectedMode) return;
    if (relayChannel) relayChannel.ensureConnected();
    else {
      log("relay", "resume_reconnect");
      this.app.aside("connect_fail", connection.connectChannel());
    }
    this.app.aside("redrive_fail", redrive.redriveUndelivered());
    this.app.aside("device_record_fail", devices.ensureDeviceRecord());
    if (identity) this.app.aside("devices_fail", devices.refreshDevices());
    this.app.aside("zidure_refresh_fail", zidure.refreshes.refreshAttunedPublic());
  }
}
