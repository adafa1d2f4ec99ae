import { asInteger, asObject, asObjects, asText } from "#core/json.ts";
import type { Lang } from "#ui/language/lang.ts";
import { months } from "#ui/language/time-labels.ts";
import type { Answer } from "../../service/asked.ts";

/** What a Conductor has earned, as the service states it. Amounts are in Velm, and days as it writes them. */
export interface EarningsStatement {
  readonly balance: number;
  /** To be paid next, or else too little and kept for later. */
  readonly payable: number;
  readonly carried: number;
  readonly notFinal: number;
  readonly paidOut: number;
  /** The least that is paid. */
  readonly min: number;
  /** On which day of the next month a month's earnings are final. */
  readonly finaliseDay: number;
  readonly payFrom: string;
  readonly payTo: string;
  readonly detailsBy: string;
  readonly months: readonly MonthOfEarnings[];
}

export interface MonthOfEarnings {
  /** "2026-12" */
  readonly month: string;
  /** "open" for the present one, "closing" for one that isn't final yet. */
  readonly state: string;
  readonly refunded: number;
  readonly net: number;
}

/** Whatever is missing or odd counts as 0 or as an empty text. Nothing where there is no statement. */
export function statementOf(answer: Answer): EarningsStatement | undefined {
  const json = asObject(answer.statement);
  if (!json) return undefined;
  const text = (name: string) => asText(json[name]) ?? "";
  return {
    balance: amount(json.balance),
    payable: amount(json.payable),
    carried: amount(json.carried),
    notFinal: amount(json.not_final),
    paidOut: amount(json.paid_out),
    min: amount(json.min),
    finaliseDay: amount(json.finalise_day),
    payFrom: text("pay_from"),
    payTo: text("pay_to"),
    detailsBy: text("details_by"),
    months: asObjects(json.months).map(({ month, net, refunded, state }) => ({
      month: asText(month) ?? "",
      state: asText(state) ?? "",
      refunded: amount(refunded),
      net: amount(net),
    })),
  };
}

export function amount(value: unknown): number {
  return asInteger(value) ?? 0;
}

/** When the balance is paid, or why it isn't. */
export function verdictOf(statement: EarningsStatement, payoutsOpen: boolean, lang: Lang): string {
  const { carried, detailsBy, min, payFrom, payTo, payable } = statement;
  if (payable > 0) {
    const when = lang.tx("It is paid between {0} and {1}.", dayOf(payFrom, lang), dayOf(payTo, lang));
    const then = payoutsOpen
      ? lang.tx("Your payment details must be complete by {0}.", dayOf(detailsBy, lang))
      : lang.tx("Payments start once Velmura's legal checks are complete; it is kept for you until then.");
    return `${when} ${then}`;
  }
  if (carried > 0)
    return lang.tx(
      "It is under the minimum of {0} Velm, so it is carried over and paid the first month it reaches it.",
      min,
    );
  return lang.tx("Nothing is waiting to be paid.");
}

/** How far a month is, and what was taken back in it. */
export function stateLineOf(
  { month, refunded, state }: MonthOfEarnings,
  finaliseDay: number,
  lang: Lang,
): string {
  const how =
    state === "open"
      ? lang.tx("This month, still earning")
      : state === "closing"
        ? lang.tx("Final on {0}", finalOn(month, finaliseDay, lang))
        : lang.tx("Final");
  return refunded > 0 ? `${how} · ${lang.tx("{0} Velm taken back", refunded)}` : how;
}

/** "Feb 2026" for "2026-02". Any other text stays as it is. */
export function monthOf(text: string, lang: Lang): string {
  const [year, month, ...others] = text.split("-");
  const name = others.length === 0 && month && nameOf(Number(month), lang);
  return name ? `${name} ${year}` : text;
}

/** "1 Mar" for "2026-03-01". Any other text stays as it is. */
export function dayOf(text: string, lang: Lang): string {
  const [, month, day] = /^\d{4}-(\d\d)-(\d\d)/.exec(text) ?? [];
  const name = nameOf(Number(month), lang);
  return name ? `${Number(day)} ${name}` : text;
}

function finalOn(month: string, day: number, lang: Lang): string {
  const [, number] = /^\d+-(\d+)$/.exec(month) ?? [];
  return number === undefined ? "" : `${day} ${nameOf((Number(number) % 12) + 1, lang)}`;
}

function nameOf(month: number, lang: Lang): string | undefined {
  const name = months[month - 1];
  return name && lang.tx(name);
}
