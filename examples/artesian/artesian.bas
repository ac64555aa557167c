# Dipping beds between the hills and a town
FREE
CONSTANT 1               status of the cells: heads are computed everywhere
CONSTANT 1
CONSTANT 1
CONSTANT 1
CONSTANT 1
CONSTANT 1
-999.                    head shown where there is no flow
INTERNAL 1. (FREE) -1    starting heads: the land
120. 116. 111. 106. 101. 96. 91. 86. 82. 78. 74. 71. 68. 66. 64. 62. 61. 60. 60. 60.
INTERNAL 1. (FREE) -1
120. 116. 111. 106. 101. 96. 91. 86. 82. 78. 74. 71. 68. 66. 64. 62. 61. 60. 60. 60.
INTERNAL 1. (FREE) -1
120. 116. 111. 106. 101. 96. 91. 86. 82. 78. 74. 71. 68. 66. 64. 62. 61. 60. 60. 60.
INTERNAL 1. (FREE) -1
120. 116. 111. 106. 101. 96. 91. 86. 82. 78. 74. 71. 68. 66. 64. 62. 61. 60. 60. 60.
INTERNAL 1. (FREE) -1
120. 116. 111. 106. 101. 96. 91. 86. 82. 78. 74. 71. 68. 66. 64. 62. 61. 60. 60. 60.
INTERNAL 1. (FREE) -1
120. 116. 111. 106. 101. 96. 91. 86. 82. 78. 74. 71. 68. 66. 64. 62. 61. 60. 60. 60.
