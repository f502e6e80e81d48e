// A machine that is reached over SSH.
export { SshMachine } from "./machine";
