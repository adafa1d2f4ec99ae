import logo from "./velmura-logo.svg";

/** The product's logo. It is decoration, and says nothing to a screen reader. */
export function VelmuraLogo({ size }: { size: number }) {
  return <img src={logo} width={size} height={size} alt="" />;
}
