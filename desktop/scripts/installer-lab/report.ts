/** The reader parses standard output and error together as one JSON document, so print nothing else. */
export function endWithReport(report: object, passed: boolean): void {
  process.stdout.write(`${JSON.stringify(report, null, 2)}\n`)
  process.exitCode = passed ? 0 : 2
}
