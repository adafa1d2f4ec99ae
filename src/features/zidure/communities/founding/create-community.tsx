import { useEffect, useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { sameData } from "#core/same-data.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { BackButton } from "#ui/elements/buttons/back-button.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { tellOutcome } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { useChangedForm } from "#ui/use-changed-form.ts";
import { useNoWayBack, useWayBack } from "#ui/use-way-back.ts";
import { PostButton } from "../../composer/sending.tsx";
import { useHandleCheck } from "../../profiles/handle/use-handle-check.ts";
import styles from "./create-community.module.css";
import { NameStep, TopicsStep, TypeStep } from "./steps.tsx";
import { changedTerms, draftOf, isComplete, type TermsDraft, termsIn } from "./terms-draft.ts";

const steps = [TopicsStep, TypeStep, NameStep];

interface CreateCommunityProps {
  /** The id of one that is there, to change it. */
  edit: string | undefined;
}

/** What a community is about, who can find it, and its name: three steps, of which the last one founds or changes it. */
export function CreateCommunity({ edit, close }: CreateCommunityProps & PageProps) {
  const app = useAppState();
  const here = usePlace();
  const lang = useLang();
  const { communities, wallet } = app.zidure;
  const { memberships, settings } = communities;
  const [step, setStep] = useState(0);
  const [before] = useState(() => draftOf(edit ? memberships.mine.get(edit)?.info : undefined));
  const [draft, setDraft] = useState(before);
  const [asked, setAsked] = useState({ handle: "" });
  // A handle under which the user may have founded a community already, though nobody said so, would read as taken by somebody else.
  const isOwn = edit !== undefined || settings.hasBegun(asked.handle);
  const check = useHandleCheck(isOwn ? undefined : asked);

  // Only the service can say that communities may cost something, and the window may have been offline when it was asked.
  useEffect(() => {
    if (!wallet.paidOpen) void wallet.loadVelmInfo();
  }, [wallet]);

  function change(changes: Partial<TermsDraft>): void {
    setDraft((before) => ({ ...before, ...changes }));
    if (changes.handle !== undefined) setAsked({ handle: changes.handle });
  }

  const save = useAction(async () => {
    const { error, id = "" } = edit
      ? { error: await settings.updateSettings(edit, changedTerms(before, draft)) }
      : await settings.createCommunity({ ...termsIn(draft), handle: draft.handle });
    const isThere = !error && !here.gone;
    if (isThere) close();
    if (isThere && !edit) void app.zidure.ways.openCommunity(here, id);
    tellOutcome(here, error, edit ? "Saved" : "Your community is ready.");
  });

  const isLast = step === steps.length - 1;
  const isTaken = isLast && check.state === "taken";
  const goesOn = Boolean(isComplete[step]?.(draft)) && !isTaken;
  const next = isLast ? save.run : () => setStep(step + 1);
  const back = () => (step > 0 ? setStep(step - 1) : here.leave?.());
  // Each step has a way back of its own, since taking one uses it up.
  useWayBack(step > 0, () => setStep(0));
  useWayBack(step > 1, () => setStep(1));
  useNoWayBack(save.busy);
  useChangedForm(!sameData(draft, before) && !save.busy);

  const Step = steps[step] ?? TopicsStep;
  const bar = (
    <header className={styles.bar} data-once>
      <BackButton disabled={save.busy} data-testid="v4-create-back" onClick={back} />
      <Text verbatim as="h1" maxLines={1} data-testid="v4-create-step">
        {`${lang.tx(edit ? "Edit community" : "New community")} · ${step + 1}/${steps.length}`}
      </Text>
      <PostButton
        label={!isLast ? "Next" : edit ? "Save" : "Create"}
        busy={save.busy}
        onPressed={goesOn ? next : undefined}
        testId={isLast ? "v4-create-save" : "v4-create-next"}
      />
    </header>
  );
  return (
    <PageScaffold appBar={bar}>
      <div key={step} className={styles.step} inert={save.busy}>
        <Step change={change} draft={draft} check={isOwn ? undefined : check} isNew={!edit} />
      </div>
    </PageScaffold>
  );
}
