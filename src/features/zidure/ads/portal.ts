import { adsHostOf, adsOriginsOf } from "#build";
import { Family } from "#core/family.ts";
import { asInteger, asText } from "#core/json.ts";
import { portalCodes } from "#crypto/zidure/portal-codes.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";
import { asOwner, type Refusals } from "./as-owner.ts";

/** A browser that is signed in. Times are in milliseconds. */
export interface PortalSession {
  readonly id: string;
  readonly made: number;
  readonly last: number;
}

const notConductor = "Only the Conductor can sign in to Zidure Ads.";

/** Lets browsers in to Zidure Ads, where businesses book, and ends that again. */
export class AdsPortal extends Family {
  /** The host where people find the page that shows a code. */
  get host(): string {
    return adsHostOf(this.app.program.build, this.app.zidure.access.serviceUrl);
  }

  canOpenPortal(echo: PublicEcho): boolean {
    const { access, activity, profile } = this.app.zidure;
    return access.portalOpen && (activity.isConductorOf(echo) || profile.isMyVoice(echo));
  }

  canBookBroadcasts(echo: PublicEcho): boolean {
    return this.app.zidure.access.broadcastsOpen && this.canOpenPortal(echo);
  }

  /** The code in a text that somebody typed or scanned, or in the portal's own link. */
  codeOf(typed: string): string | undefined {
    return portalCodes.portalCodeOf(typed, this.#origins);
  }

  /** What is said of a text without a code, or with one that no page is showing. */
  get notACode(): string {
    return `That is not a code from Zidure Ads on ${this.host}.`;
  }

  /** Lets the browser in that shows this code. Gives what went wrong, if anything did. */
  async signPortal(echo: PublicEcho, typed: string): Promise<string | undefined> {
    if (!this.canOpenPortal(echo)) return notConductor;
    const code = this.codeOf(typed);
    if (!code) return this.notACode;
    const origin = portalCodes.portalOriginOf(typed, this.#origins) ?? this.#origins[0];
    const { err } = await asOwner(this.app, echo, this.#refusals, async ({ ask, sign }) => {
      const sig = sign(EchoPublicCrypto.portalMessage(echo.id, code, origin));
      const body = { code, origin, sig };
      await ask((api, token) => api.portalSign(echo.id, token, body));
      this.app.log("echo", "portal_signed");
    });
    return err;
  }

  async portalSessions(echo: PublicEcho): Promise<{ err?: string | undefined; list: PortalSession[] }> {
    const { err, ...asked } = await asOwner(this.app, echo, this.#refusals, ({ api, day, sign }) => {
      const sig = sign(EchoPublicCrypto.portalSessionsMessage(echo.id, day));
      return api.portalSessions(echo.id, { day, sig });
    });
    const rows = "result" in asked ? asked.result : [];
    return { err, list: rows.flatMap((row) => sessionOf(row) ?? []) };
  }

  /** One browser, or all. Gives what went wrong, if anything did. */
  async endPortalSessions(echo: PublicEcho, session?: string): Promise<string | undefined> {
    const { err } = await asOwner(this.app, echo, this.#refusals, async ({ api, day, sign }) => {
      const which = session ?? "all";
      const sig = sign(EchoPublicCrypto.portalEndMessage(echo.id, day, which));
      await api.portalEnd(echo.id, which, { day, sig });
      this.app.log("echo", "portal_ended", { all: session === undefined });
    });
    return err;
  }

  get #origins() {
    return adsOriginsOf(this.app.program.build);
  }

  get #refusals(): Refusals {
    return {
      texts: {
        forbidden: notConductor,
        biz_closed: "Zidure Ads is not open yet.",
        busy: "Too many sign-ins are waiting. Try again in ten minutes.",
        no_code: this.notACode,
      },
      other: (code) => `Could not reach Zidure Ads (${code}).`,
    };
  }
}

function sessionOf({ id, last, made }: Readonly<Record<string, unknown>>): PortalSession | undefined {
  const time = (seconds: unknown) => (asInteger(seconds) ?? 0) * 1000;
  return asText(id) === undefined ? undefined : { id: id as string, made: time(made), last: time(last) };
}
