import type { Store } from "../../server/disk/store.ts";
import type { Limits } from "../../server/limits.ts";
import type { Fields } from "../../server/requests/calls.ts";

/** Days of a month: when the one before it is final, and when its earnings would be paid. */
const finalOn = 7;
const detailsBy = 10;
const paidFrom = 15;
const paidTo = 20;

interface Income {
  readonly month: string;
  readonly paid: number;
  readonly refunded: number;
}

/** Adds to what members paid, or took back, in this month. */
export function addIncome(
  store: Store,
  community: string,
  now: number,
  { paid = 0, refunded = 0 }: Partial<Income>,
): void {
  store.run(
    `INSERT INTO community_income (community, month, paid, refunded) VALUES (?, ?, ?, ?)
      ON CONFLICT DO UPDATE SET paid = paid + excluded.paid, refunded = refunded + excluded.refunded`,
    community,
    dateOf(now).slice(0, 7),
    paid,
    refunded,
  );
}

/** What a Conductor has earned, month by month. Nothing is paid out yet, so all of it is kept. */
export function statementOf(
  store: Store,
  community: string,
  now: number,
  { communityPayout, communityShare }: Pick<Limits, "communityPayout" | "communityShare">,
): Fields {
  const rows = store.all<Income>(
    "SELECT month, paid, refunded FROM community_income WHERE community = ? ORDER BY month DESC",
    community,
  );
  const months = rows.map(({ month, paid, refunded }) => ({
    month,
    state: stateOf(month, now),
    refunded,
    net: Math.trunc(((paid - refunded) * communityShare) / 100),
  }));
  const sum = (of: typeof months) => of.reduce((total, { net }) => total + net, 0);
  const final = sum(months.filter(({ state }) => state === "final"));
  const isDue = final >= communityPayout;
  return {
    payouts_open: false,
    share_pct: communityShare,
    statement: {
      balance: sum(months),
      payable: isDue ? final : 0,
      carried: isDue ? 0 : Math.max(final, 0),
      not_final: sum(months) - final,
      paid_out: 0,
      min: communityPayout,
      finalise_day: finalOn,
      ...windowAfter(now),
      months,
    },
  };
}

function stateOf(month: string, now: number): "open" | "closing" | "final" {
  if (month === dateOf(now).slice(0, 7)) return "open";
  const [year = 0, number = 0] = month.split("-").map(Number);
  return now < Date.UTC(year, number, finalOn) ? "closing" : "final";
}

/** The days on which earnings would be paid next. */
function windowAfter(now: number): Fields {
  const today = new Date(now);
  const month = today.getUTCMonth() + (today.getUTCDate() > paidTo ? 1 : 0);
  const on = (date: number) => dateOf(Date.UTC(today.getUTCFullYear(), month, date));
  return { details_by: on(detailsBy), pay_from: on(paidFrom), pay_to: on(paidTo) };
}

function dateOf(time: number): string {
  return new Date(time).toISOString().slice(0, 10);
}
