import { PageError, PageService } from "../../../pages/page-service.ts";

export interface Booking {
  readonly id: string;
  readonly words: string;
  readonly kind: string;
  readonly ctx: string;
  readonly status: string;
  readonly note: string;
  /** Seconds. */
  readonly from: number;
  readonly until: number;
  readonly ceiling: number;
}

/** All that the page knows of the business. */
export interface Account {
  readonly handle: string;
  readonly name: string;
  readonly verified: boolean;
  readonly open: boolean;
  readonly credit: number;
  readonly floor: number;
  readonly topics: readonly { readonly code: string; readonly label: string }[];
  readonly posts: readonly { readonly id: string; readonly words: string; readonly created: number }[];
  readonly bookings: readonly Booking[];
}

/** The secret by which the relay knows the page, and the code that lets it in. */
export interface Visit {
  readonly secret: string;
  readonly code: string;
  /** The code as an SVG. */
  readonly picture: string;
}

const place = "velmura-business";
const notOpen = "Zidure Ads is not open yet.";

const reasons = {
  biz_closed: notOpen,
  echoes_closed: notOpen,
  signed_out: "This browser was signed out.",
  bad_place: "Choose a topic, or type one hashtag.",
  bad_window: "It has to end after it begins and after now, and can last 90 days.",
  bad_ceiling: "Choose how many devices it may reach.",
  no_post: "That post is no longer there.",
  no_booking: "That booking isn’t running any more.",
  too_many: "You have as many open bookings as there can be.",
};
const service = new PageService("/api/business", reasons, "x-velmura-business");

/** Kept in this tab. A cookie would also go to whatever else runs on this host. */
function visit(): Visit | undefined {
  const kept = sessionStorage.getItem(place);
  return kept ? JSON.parse(kept) : undefined;
}

/** How things stand: the account, or the code while nobody has signed it. */
export async function look(): Promise<Account | Visit> {
  const present = visit() ?? (await service.ask<Visit>("POST", "/code"));
  sessionStorage.setItem(place, JSON.stringify(present));
  service.token = present.secret;
  try {
    const answer = await service.ask<Account | { waiting: true }>("GET", "");
    return "waiting" in answer ? present : answer;
  } catch (error) {
    if (error instanceof PageError && error.code === "signed_out") sessionStorage.removeItem(place);
    throw error;
  }
}

export function book(terms: object): Promise<Account> {
  return service.ask("POST", "/bookings", terms);
}

export function end({ id }: Booking): Promise<Account> {
  return service.ask("POST", `/bookings/${encodeURIComponent(id)}/end`);
}

export async function signOut(): Promise<void> {
  await service.ask("DELETE", "");
  sessionStorage.removeItem(place);
}
