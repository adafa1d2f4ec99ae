/*
 * Shows the balance and what is still waiting to return to it, and offers two ways to add Velm:
 * buying an amount and redeeming a code. The figures are read from the app's state, which is
 * refreshed when the screen opens, so they change in place. Both ways go through a single action
 * in `AddVelm`, so that one runs at a time, and both end in a refusal text or `undefined` for
 * success, which `tellOutcome` turns into a notice.
 */
import { useEffect, useState } from "react";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Button } from "#ui/elements/buttons/buttons.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useAction } from "#ui/use-action.ts";
import { V4HomeMark } from "../elements/pages/home-mark.tsx";
import styles from "./wallet-screen.module.css";

/**
 * In Velm. The buttons show the same number as the price in rupees, one for one.
 */
const amounts = [100, 250, 500, 1000, 2500, 5000];

/** The user's Velm, and the ways to get more. */
export function V4Wallet() {
  const { program, zidure } = useAppState();
  // `waiting` adds up the loose coins: 5, 2 and 1 make 8, and at zero its line is left out.
  // `earns` needs one community that the user conducts and that is paid; both must hold for the
  // same one.
  const { balance, earns, isOpen, waiting } = useApp(({ zidure: { holdings, wallet } }) => ({
    balance: wallet.balance,
    isOpen: wallet.walletOpen,
    waiting: wallet.loose.reduce((sum, { d }) => sum + d, 0),
    earns: [...holdings.communities.value.values()].some(
      (one) => Membership.isConductor(one) && CommunityInfo.isPaid(one.info),
    ),
  }));
  const word = useLang().tx(program.platform.device.word);
  // Neither call is awaited: the screen shows what the state already holds, and renders again as
  // the answers change it.
  useEffect(() => {
    void zidure.wallet.loadVelmInfo();
    void zidure.wallet.refreshBalance();
  }, [zidure]);
  return (
    <PageScaffold appBar={<VelmuraAppBar title="Wallet" home={false} actions={<V4HomeMark />} />}>
      <div className={styles.page}>
        <section className={styles.card}>
          <Text className={styles.label}>Velm</Text>
          <Text verbatim selectable className={styles.balance} data-testid="v4-balance">
            {`${balance}`}
          </Text>
          <Text as="p" className={styles.note}>
            One Velm is one rupee. Velm pays for communities.
          </Text>
        </section>
        {isOpen ? (
          <AddVelm />
        ) : (
          <Text as="p" className={styles.note}>
            The Velm wallet is not open yet. It opens with paid communities.
          </Text>
        )}
        {waiting > 0 && (
          <p className={styles.waiting} data-testid="v4-loose">
            <Text verbatim>{`${waiting}`}</Text> <Text>Velm waiting to go back to your wallet</Text>
          </p>
        )}
        {earns && (
          <section>
            <Text as="h2" className={styles.heading}>
              Your communities' earnings
            </Text>
            <Text as="p" className={styles.note}>
              Open a community's tools to see what it earned. Cash-out to a bank or UPI opens once Velmura's
              legal checks are complete; whoever is paid gives their identity to the payout provider, as the
              law requires, and members still never learn who you are.
            </Text>
          </section>
        )}
        <Text as="p" className={styles.note}>
          {`Your wallet lives on this ${word} and in your backup. Velmura keeps only a fingerprint of it and the balance.`}
        </Text>
      </div>
    </PageScaffold>
  );
}

/**
 * Runs buying and redeeming through one `useAction`, and remembers which button began the work so
 * that only that one shows as busy.
 */
function AddVelm() {
  const here = usePlace();
  const { shop, wallet } = useAppState().zidure;
  const [code, setCode] = useState("");
  const [added, setAdded] = useState(false);
  // One at a time, whichever way the Velm come.
  const add = useAction((work: () => Promise<void>) => work());
  // Isn't cleared when the work ends. That does no harm, as it counts only together with
  // `add.busy`.
  const [used, setUsed] = useState("");
  /** The button that was used is busy, and keeps the cursor. The others can't be used meanwhile. */
  const buttonFor = (testId: string, work: () => Promise<void>) => ({
    testId,
    busy: add.busy && used === testId,
    onTap:
      add.busy && used !== testId
        ? undefined
        : () => {
            // Set along with the start of the work; otherwise the busy state would fall to the
            // button used before, and this one would be disabled.
            setUsed(testId);
            void add.run(work);
          },
  });
  // `redeem` can be named here, above its declaration, because function declarations are hoisted.
  const redeeming = buttonFor("v4-topup-add", redeem);

  async function buy(velm: number): Promise<void> {
    // The shop waits for the payment's code and redeems it before it answers, so `undefined` means
    // that the Velm are in the wallet. For 250 the notice then reads "250 Velm added".
    tellOutcome(here, await shop.buyVelmInApp(velm), ["{0} Velm added", velm]);
  }

  async function redeem(): Promise<void> {
    // The second click or Enter of two comes when the code is in the wallet, and the field empty.
    if (added && !code) return;
    // `code` is the text as it was when the button was used, while `typed` below is what the field
    // holds now. If "velm1.a" was sent and the field has since become "velm1.b", the field is left
    // alone.
    const refusal = await wallet.redeemTopup(code);
    // Another code may have been typed meanwhile.
    if (refusal === undefined) setCode((typed) => (typed === code ? "" : typed));
    // After a refusal this is false again, so using the button with an empty field gets an answer.
    // After a success the same click is passed over in silence.
    setAdded(refusal === undefined);
    tellOutcome(here, refusal, "Added to your wallet");
  }

  return (
    <section>
      <Text as="h2" className={styles.heading}>
        Add Velm
      </Text>
      <div className={styles.amounts}>
        {amounts.map((velm) => (
          <Button key={velm} className={styles.amount} {...buttonFor(`v4-buy-${velm}`, () => buy(velm))}>
            <Text verbatim>{`${velm} Velm · ₹${velm}`}</Text>
          </Button>
        ))}
      </div>
      <Text as="h2" className={styles.heading}>
        I have a code
      </Text>
      <div className={styles.code}>
        <TextField
          name="I have a code"
          hint="velm1.…"
          value={code}
          onChange={setCode}
          plain
          testId="v4-topup-code"
        />
        <Button className={styles.add} large {...redeeming}>
          <Text>Add</Text>
        </Button>
      </div>
    </section>
  );
}
