export { type Rig, type RigOptions, startRig } from "./rig";
export { ScriptedUser } from "./scripted-user";
