@node "%~dp0folivane" %*
