import { Family } from "#core/family.ts";
import type { Timer } from "#platform/clock.ts";

const minute = 60_000;

/** The user looks at the window, has another one before it, or has put it away. */
type WindowState = "resumed" | "inactive" | "paused";

/** Follows the window from the front to the background and back. */
export class Lifecycle extends Family {
  /** Nobody can see the window. */
  inBackground = false;
  #last: { state: WindowState; at: number } | undefined;

  /** For the window, once it is there. Gives what ends it. */
  follow(): () => void {
    const { front } = this.app.program.platform;
    const look = () => this.#note(front.inFront ? "resumed" : front.visible ? "inactive" : "paused");
    look();
    const ends = [front.follow(look), this.#announceMinutes()];
    return () => {
      for (const end of ends) end();
    };
  }

  /** Today becomes yesterday, and reminders fall due, also while nothing else happens. */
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
    const { clock, log } = this.app;
    const last = this.#last;
    if (state === last?.state) return;
    const at = clock.now();
    this.#last = { state, at };
    log("lifecycle", state, last && { after_s: Math.trunc((at - last.at) / 1000), was: last.state });
    if (state === "resumed") this.onAppResumed();
    if (state === "paused") this.onAppPaused();
  }

  onAppPaused(): void {
    this.inBackground = true;
    // A window that is being closed hears nothing but this, and the message would be back with the next one.
    this.app.aside("delete_fail", this.app.messages.commitPendingDelete());
    this.app.connection.applyBackground();
  }

  onAppResumed(): void {
    const { accountPin, disappearing, connection, notices, outbox, start } = this.app;
    const wasAway = this.inBackground;
    this.inBackground = false;
    connection.applyBackground();
    notices.refreshDeliveryHealth();
    notices.clearAllMsgNotifs();
    if (!start.isClosed) {
      this.app.aside("sweep_fail", disappearing.sweepExpiredMessages());
      // On a computer the link may stand for hours, and what failed would wait for the next one.
      outbox.wake();
    }
    // A window that can be seen misses nothing while another one is in use.
    if (!wasAway) return;
    this.app.aside("ac_refresh_fail", accountPin.refreshAccountControl("resume"));
    if (!start.isClosed) this.#catchUp();
  }

  #catchUp(): void {
    const { devices, identity, connection, log, redrive, relayChannel, settings } = this.app;
    if (!settings.connectedMode) return;
    if (relayChannel) relayChannel.ensureConnected();
    else {
      log("relay", "resume_reconnect");
      this.app.aside("connect_fail", connection.connectChannel());
    }
    this.app.aside("redrive_fail", redrive.redriveUndelivered());
    this.app.aside("device_record_fail", devices.ensureDeviceRecord());
    if (identity) this.app.aside("devices_fail", devices.refreshDevices());
  }
}
