import { type ComponentProps, type ReactNode, useEffect, useRef } from "react";
import { VelmuraAppBar } from "#ui/app-bar.tsx";
import { useAppState } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import type { Words } from "#ui/language/lang.ts";
import { PageScaffold } from "#ui/page-scaffold.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { TextField } from "#ui/text/text-field.tsx";
import { useNoWayBack } from "#ui/use-way-back.ts";
import styles from "./board-form.module.css";

interface BoardPageProps {
  title: string;
  intro: Words;
  /** The user can't leave it for now. */
  holds?: boolean;
  children: ReactNode;
}

/** The page of a ticket or a review. */
export function BoardPage({ title, intro, holds = false, children }: BoardPageProps) {
  useNoWayBack(holds);
  return (
    <PageScaffold column="lists" appBar={<VelmuraAppBar title={title} back={!holds} home={!holds} />}>
      <div className={styles.column}>
        <Text {...worded(intro)} as="p" className={styles.note} />
        {children}
      </div>
    </PageScaffold>
  );
}

/** A control under its label. The control names itself to screen readers. */
export function Labelled({ label, children }: { label: string; children: ReactNode }) {
  return (
    <div className={styles.labelled}>
      <Text className={styles.label} aria-hidden="true">
        {label}
      </Text>
      {children}
    </div>
  );
}

/** A field that shows how much of its length is used. */
export function CountedField(field: ComponentProps<typeof TextField> & { name: string; maxLength: number }) {
  return (
    <Labelled label={field.name}>
      <TextField capitalization="sentences" {...field} />
      <Text verbatim className={styles.counter}>{`${field.value.length}/${field.maxLength}`}</Text>
    </Labelled>
  );
}

interface SendRowProps {
  label: string;
  error: Words | undefined;
  send: { busy: boolean; run: () => void };
}

/** The end of a form: the build, what went wrong, and the button. */
export function SendRow({ label, error, send }: SendRowProps) {
  return (
    <>
      <Text as="p" className={styles.build} slots={[useAppState().help.posts.appBuild]}>
        {"Build {0}"}
      </Text>
      {error && <Text {...worded(error)} as="p" role="alert" className={styles.error} />}
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label={send.busy ? "Sending…" : label} busy={send.busy} onPressed={send.run} />
      </VelmuraButtonBar>
    </>
  );
}

/** Takes the place of a form that was sent, and with it the focus, which the form's button had. */
export function SentCard({ title, children }: { title: string; children: ReactNode }) {
  const card = useRef<HTMLDivElement>(null);
  useEffect(() => card.current?.focus(), []);
  return (
    <GlassCard inset={18} radius={18}>
      <div ref={card} className={styles.sent} role="status" tabIndex={-1}>
        <Text as="h2">{title}</Text>
        {children}
      </div>
    </GlassCard>
  );
}
