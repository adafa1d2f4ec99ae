import logo from "./velmura-logo.svg";

/** The mark of the product. It says nothing that the texts around it don't. */
export function VelmuraLogo({ size }: { size: number }) {
  return <img src={logo} width={size} height={size} alt="" />;
}
