import { type ComponentProps, useRef } from "react";
import { pressLargeButton } from "../../reach.tsx";
import { VelmuraSearchField } from "../../text/search-field.tsx";
import { useTyping } from "../../text/use-typing.tsx";

interface ChoiceSearchProps
  extends Pick<ComponentProps<typeof VelmuraSearchField>, "hint" | "value" | "onChange"> {
  /** Ticks the first one that was found. */
  pickFirst: () => void;
}

/**
 * The search above a list to choose from. Enter ticks what was found, and is ready for the next name. Without one, it does what
 * the large button does.
 */
export function ChoiceSearch({ pickFirst, ...search }: ChoiceSearchProps) {
  const field = useRef<HTMLInputElement>(null);
  useTyping(field);

  function enter(text: string): void {
    if (text.trim()) {
      pickFirst();
      search.onChange("");
    } else if (field.current) pressLargeButton(field.current);
  }

  return <VelmuraSearchField ref={field} {...search} onSubmit={enter} />;
}
