/*
 * Shows what a community has earned, in the fullest form that the service's answer allows. One
 * fetch brings the answer; statementOf turns its nested statement into typed amounts, and the page
 * then picks between waiting, empty, a full statement and a short summary. Wording of dates,
 * months and the verdict is left to the statement's helpers, while amounts pass through one
 * formatter here.
 */
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { V4Empty } from "../../elements/pages/v4-empty.tsx";
import { Waiting } from "../../elements/pages/waiting.tsx";
import type { Answer } from "../../service/asked.ts";
import { ToolPage } from "../elements/tool-page.tsx";
import {
  amount,
  dayOf,
  type EarningsStatement,
  monthOf,
  stateLineOf,
  statementOf,
  verdictOf,
} from "./earnings-statement.ts";
import styles from "./tools.module.css";
import { useFetched } from "./use-fetched.ts";

/** What the Conductor has earned with a paid community. */
export function Earnings({ community }: { community: string }) {
  const here = usePlace();
  const { staff } = here.app.zidure.communities;
  // A missing answer becomes an empty object, so that undefined keeps one meaning: the fetch
  // hasn't brought anything yet. Without this the page would go on waiting where there are no
  // earnings.
  const { value: answer } = useFetched(async () => (await staff.earnings(community)) ?? {});
  // Undefined both while waiting and when the answer holds no statement. The second case leads to
  // the summary.
  const statement = answer && statementOf(answer);
  // The order of the checks matters: the keys can be counted only once there is an answer, and an
  // answer with no keys must be caught before the summary, which would otherwise show a list of
  // zeros.
  return (
    <ToolPage title="Earnings">
      {!answer ? (
        <Waiting />
      ) : Object.keys(answer).length === 0 ? (
        <V4Empty
          icon="accountBalanceWallet"
          title="No earnings"
          text="A paid community's earnings show here."
        />
      ) : (
        <div className={styles.page}>
          {statement ? <Statement answer={answer} statement={statement} /> : <Summary answer={answer} />}
        </div>
      )}
    </ToolPage>
  );
}

/** All that a service without statements tells. */
function Summary({ answer }: { answer: Answer }) {
  // The amounts are read raw from the top level of the answer, so each goes through amount, and a
  // missing one shows as "0 Velm" or "0%".
  return (
    <dl className={styles.amounts}>
      <Amount label="Available" value={velm(answer.available)} />
      <Amount label="Held seven days" value={velm(answer.held)} />
      <Amount label="Paid out" value={velm(answer.paid_out)} />
      <Amount label="Your share" value={`${amount(answer.share_pct)}%`} />
    </dl>
  );
}

/**
 * Needs the answer as well as the statement, because the share and whether payouts are open stand
 * beside the statement and not in it.
 */
function Statement({ answer, statement }: { answer: Answer; statement: EarningsStatement }) {
  const lang = useLang();
  const { balance, finaliseDay, min, months, notFinal, paidOut, payFrom, payTo } = statement;
  // Nothing but a real true opens payouts. A missing field or the text "true" counts as closed,
  // which changes both the verdict and the closing line.
  const payoutsOpen = answer.payouts_open === true;
  // The rules are worded with the statement's own numbers: a finaliseDay of 5 reads "final on day
  // 5 of the next month". Months keep the order in which the service lists them and are keyed by
  // their text, so a month should be listed once.
  return (
    <>
      <div>
        <Text as="p" className={styles.quiet}>
          Balance
        </Text>
        <Text verbatim as="p" className={styles.balance} data-testid="v4-earnings-balance">
          {velm(balance)}
        </Text>
      </div>
      <Text verbatim as="p">
        {verdictOf(statement, payoutsOpen, lang)}
      </Text>
      <dl className={styles.amounts}>
        <Amount label="Not final yet" value={velm(notFinal)} />
        <Amount label="Paid out so far" value={velm(paidOut)} />
        <Amount label="Your share of what members pay" value={`${amount(answer.share_pct)}%`} />
      </dl>
      <Text as="h2">How earnings are paid</Text>
      <ul className={styles.rules}>
        <Text as="li" slots={[finaliseDay]}>
          {"What a month earns is final on day {0} of the next month."}
        </Text>
        <Text as="li" slots={[min, dayOf(payFrom, lang), dayOf(payTo, lang)]}>
          {"A final balance of {0} Velm or more is paid that month, between {1} and {2}."}
        </Text>
        <Text as="li">
          A smaller balance is carried over to the next month, until it reaches the minimum.
        </Text>
        <Text as="li">A payment a member took back comes off the month it was taken back in.</Text>
      </ul>
      <Text as="h2">Month by month</Text>
      {months.length === 0 ? (
        <Text as="p">Nothing was earned yet.</Text>
      ) : (
        <dl className={styles.amounts}>
          {months.map((one) => (
            <div key={one.month}>
              <dt>
                <Text verbatim as="strong">
                  {monthOf(one.month, lang)}
                </Text>
                <Text verbatim className={styles.quiet}>
                  {stateLineOf(one, finaliseDay, lang)}
                </Text>
              </dt>
              <Text verbatim as="dd">
                {velm(one.net)}
              </Text>
            </div>
          ))}
        </dl>
      )}
      <Text as="p" className={styles.quiet}>
        {payoutsOpen
          ? "Cash-out to a bank or UPI is open."
          : "Cash-out to a bank or UPI opens once Velmura's legal checks are complete. Your earnings are kept until then."}
      </Text>
    </>
  );
}

/**
 * The label is translated, while the value is shown as it is and must come formatted.
 */
function Amount({ label, value }: { label: string; value: string }) {
  return (
    <div>
      <Text as="dt">{label}</Text>
      <Text verbatim as="dd">
        {value}
      </Text>
    </div>
  );
}

/**
 * Takes unknown so that raw fields of the answer and amounts already read can share it. Whatever
 * isn't an integer becomes 0: velm(undefined) gives "0 Velm".
 */
function velm(value: unknown): string {
  return `${amount(value)} Velm`;
}
