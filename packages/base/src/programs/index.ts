// The one way to find, start and end a program.
export { processAge } from "./age";
export { keepFromPrograms, withoutDescriptors } from "./descriptors";
export { findProgram, isProgram, pathCandidates } from "./find";
export { adoptGroup, type ProcessGroup } from "./groups";
export { programOutput, type RunOptions, type RunResult, runCommandLine, runProgram, runProgramSync } from "./run";
export { type PipedProgram, type Program, type StartOptions, startIndependentProgram, startProgram } from "./start";
